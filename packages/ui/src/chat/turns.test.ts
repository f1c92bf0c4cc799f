/*
 * Tests the way from stored messages to what the chat shows. `groupMessagesByTurn` makes turns out
 * of messages, `toBlocks` and `foldSteps` arrange the steps of a turn, and `describeTool` words a
 * single call. The helpers build messages with rising timestamps, and `outline` presses the
 * resulting turns into short strings, so that a case can state the expected order at a glance.
 */
import type { Message } from '@velto/core/index';
import { describe, expect, it } from 'vitest';
import { foldSteps, toBlocks } from './activity-groups.ts';
import { describeTool } from './tool-label.ts';
import { groupMessagesByTurn, type AssistantTurn, type Turn } from './turns.ts';

/**
 * Shared by the whole file and never reset, so a message is always stamped later than the one
 * built before it.
 */
let time = 0;
/**
 * The content defaults to the id. `fields` is spread last and can replace any default, the
 * timestamp included.
 */
const message = (role: Message['role'], id: string, fields: Partial<Message> = {}): Message => {
  time += 1000;
  return { id, role, content: id, timestamp: time, ...fields };
};
/**
 * One id serves as message id and as tool use id, so a child can name its parent call by it, as
 * `parentToolUseId: 't1'` does further down.
 */
const tool = (id: string, turnId: string, fields: Partial<Message> = {}) =>
  message('tool', id, { toolUseId: id, toolName: 'Read', toolStatus: 'completed', turnId, ...fields });
const text = (id: string, turnId: string, fields: Partial<Message> = {}) =>
  message('assistant', id, { turnId, ...fields });

/** "user:u" for a message; for a turn its steps, and its answer behind an arrow. */
const outline = (turns: Turn[]): string[] =>
  turns.map((turn) =>
    turn.type === 'assistant'
      ? `${turn.activities.map(({ id }) => id).join(' ')}${turn.response ? ` → ${turn.response.messageId}` : ''}`.trim()
      : `${turn.type}:${turn.message.id}`,
  );

describe('turns', () => {
  // Messages come from functions, so they are built when a case runs. In the first case `said`
  // arrives after `t1`, yet both belong to response A, so the text is listed first; `t2` of B
  // follows. In the case of the older file, `own` stays because no question precedes it, and
  // `other` because "a shrug" is not the recorded answer "blue". The messages `answer` and `no`
  // vanish, since the question before each bears them out.
  it.each<[string, () => Message[], string[]]>([
    [
      'puts what a response said before what it called, as it was spoken',
      () => [
        message('user', 'u'),
        tool('t1', 'A'),
        text('said', 'A', { isIntermediate: true }),
        tool('t2', 'B'),
        text('end', 'C'),
      ],
      ['user:u', 'said t1 t2 → end'],
    ],
    [
      'has no answer while the last thing is a call',
      () => [message('user', 'u'), text('said', 'A'), tool('t1', 'A')],
      ['user:u', 'said t1'],
    ],
    [
      'is not cut in two by a message that waits',
      () => [message('user', 'u'), tool('t1', 'A'), message('user', 'next', { isQueued: true }), text('end', 'B')],
      ['user:u', 't1 → end', 'user:next'],
    ],
    [
      'stands apart from notices, sign-ins and questions',
      () => [
        text('a', 'A'),
        message('info', 'i'),
        text('b', 'B'),
        message('question-request', 'q'),
        message('auth-request', 's'),
      ],
      ['→ a', 'system:i', '→ b', 'question-request:q', 'auth-request:s'],
    ],
    [
      'leaves out what the server tells the agent of an answer that the card shows',
      () => [
        message('question-request', 'q'),
        message('user', 'u', { content: 'Worded anew: blue', purpose: 'answer' }),
        text('a', 'A'),
      ],
      ['question-request:q', '→ a'],
    ],
    [
      'shows what the user wrote, though it reads like such an answer',
      () => [
        message('question-request', 'q', { questionAnswer: 'blue' }),
        message('user', 'u', { content: 'The user answered your question with: blue', purpose: 'message' }),
        message('user', 'v', { content: 'The user dismissed the question without answering.', purpose: 'message' }),
      ],
      ['question-request:q', 'user:u', 'user:v'],
    ],
    [
      'asks the question itself where an older file says nothing of it',
      () => [
        message('user', 'own', { content: 'The user answered your question with: blue' }),
        message('question-request', 'q', { questionAnswer: 'blue' }),
        message('user', 'answer', { content: 'The user answered your question with: blue' }),
        message('user', 'other', { content: 'The user answered your question with: a shrug' }),
        message('question-request', 'r', { questionStatus: 'cancelled' }),
        message('user', 'no', {
          content: 'The user dismissed the question without answering. Continue as best you can.',
        }),
      ],
      ['user:own', 'question-request:q', 'user:other', 'question-request:r'],
    ],
    [
      'shows a plan or a question in place of the call that made it',
      () => [
        text('a', 'A'),
        tool('p', 'A', { toolName: 'mcp__session__SubmitPlan', toolStatus: 'error' }),
        message('plan', 'plan'),
        message('user', 'u'),
        tool('q', 'B', { toolName: 'mcp__session__AskUser', toolStatus: 'error' }),
        message('question-request', 'question'),
      ],
      ['a → plan', 'user:u', 'question-request:question'],
    ],
  ])('%s', (_name, messages, expected) => expect(outline(groupMessagesByTurn(messages()))).toEqual(expected));

  it('keeps a finished turn as it is while another one streams, and its key while its text completes', () => {
    // Both groupings below get these same message objects, which lets the finished turn be
    // recognised as unchanged.
    const done = [message('user', 'u'), text('a', 'A')];
    const streaming = text('b', 'B', { isStreaming: true });
    const question = message('user', 'v');
    // Makes a new array for each call, so reuse can't depend on the identity of the list.
    const group = (last: Message) => groupMessagesByTurn([...done, question, last], { isSessionProcessing: true });
    const before = group(streaming);
    // The text completes: it gets another id and an earlier timestamp, while `turnId` stays "B".
    const after = group({ ...streaming, id: 'server', timestamp: 5, isStreaming: false });
    // Index 1 is the turn that holds `a`. `toBe` asks for the very same object, not merely an
    // equal one.
    expect(after[1]).toBe(before[1]);
    // Index 3 is the turn of the streamed text, behind `u`, the turn of `a`, and `v`.
    const [live, completed] = [before[3], after[3]] as AssistantTurn[];
    expect(live!.isComplete).toBe(false);
    // The turn must keep its first timestamp, although its message now says 5.
    expect([completed!.turnId, completed!.timestamp]).toEqual([live!.turnId, live!.timestamp]);
  });

  it('shows a plan as the answer, and the list of steps of the last call', () => {
    // Content and status are valid, but `activeForm` is an object, and that is enough to reject
    // the entry.
    const odd = { content: 'b', status: 'in_progress', activeForm: { text: 'Drawing this would fail' } };
    // One of the three entries survives: the second has a number as its content and lacks a
    // status.
    const todos = [{ content: 'a', status: 'in_progress', activeForm: 'Doing a' }, { content: 1 }, odd];
    const [turn] = groupMessagesByTurn([
      tool('t', 'A', { toolName: 'TodoWrite', toolInput: { todos } }),
      message('plan', 'p', { planPath: '/plans/p.md' }),
    ]) as [AssistantTurn];
    expect(turn.response).toMatchObject({ isPlan: true, planPath: '/plans/p.md' });
    expect(turn.todos).toEqual([todos[0]]);
    // The label filters the raw input by the same rule, so its total is 1 and not 3.
    expect(describeTool(turn.activities[0]!).target).toBe('0/1 · Doing a');
  });
});

it("names the application's own tools in the user's language, unless the model has named the step itself", () => {
  const call = { id: 'a', type: 'tool', status: 'completed', toolName: 'mcp__session__list_flows' };
  // An undefined key means that the label relies on `name` instead.
  const labelOf = (more: object) => describeTool({ ...call, ...more } as Parameters<typeof describeTool>[0]).labelKey;
  expect(labelOf({})).toBe('tool.session.list_flows');
  // No English text exists under this key, so no key is given that couldn't be translated.
  expect(labelOf({ toolName: 'mcp__session__only_on_a_newer_server' })).toBeUndefined();
  expect(labelOf({ displayName: 'Abläufe ansehen' })).toBeUndefined();
});

it.each([
  ['mcp__shop__delete_order', {}, 'Shop: delete order', undefined],
  ['mcp__shop__api_shop', { method: 'DELETE', path: '/orders/7' }, 'Shop', 'DELETE /orders/7'],
])('says of %s what it does, not only to whom', (toolName, toolInput, name, target) => {
  const toolDisplayMeta = { displayName: 'Shop', category: 'source' } as const;
  const call = {
    id: 'a',
    type: 'tool',
    status: 'completed',
    timestamp: 0,
    toolName,
    toolInput,
    toolDisplayMeta,
  } as const;
  // The first row has no input to take a target from, so its target isn't checked.
  expect(describeTool(call)).toMatchObject({ name, ...(target && { target }) });
});

it('names an attached file as its user did', () => {
  // The stored name puts an id and an underscore before the user's own file name.
  const path = '/s/attachments/dd6ebfa3-4f9e-4382-aad3-517d1cf9f30b_Größe.csv';
  const toolInput = { file_path: path };
  const call = { id: 'a', type: 'tool', status: 'completed', timestamp: 0, toolName: 'Read', toolInput } as const;
  // An attachment shows its name without the folder, unlike other long paths, which keep their
  // last two parts. The tooltip still holds the full path.
  expect(describeTool(call)).toMatchObject({ target: 'Größe.csv', title: path });
});

describe('the steps of a turn', () => {
  it('stand between the texts, those of sub-agents below their call', () => {
    const [turn] = groupMessagesByTurn([
      tool('t1', 'A', { toolName: 'Task' }),
      tool('child', 'A', { parentToolUseId: 't1' }),
      tool('t2', 'A'),
      text('said', 'B', { isIntermediate: true }),
      tool('t3', 'B'),
    ]) as [AssistantTurn];
    const blocks = toBlocks(turn.activities);
    // `child` has a parent and is skipped, so the first run is `t1` and `t2`. The text ends that
    // run, and `t3` starts another.
    expect(blocks.map((block) => (block.type === 'steps' ? block.activities.length : 'text'))).toEqual([2, 'text', 1]);
  });

  // Four steps stay as they are, since folding one away would put a line in its place and save
  // nothing. Five become two folded and three shown. An opened run still reports its 37 earlier
  // steps, though all 40 are shown.
  it.each([
    [4, false, 0, 4],
    [5, false, 2, 3],
    [40, false, 37, 3],
    [40, true, 37, 40],
  ])('%i steps, opened %s: %i folded, %i shown', (count, isExpanded, folded, shown) => {
    // One turn id for all, so the steps land in a single turn.
    const steps = Array.from({ length: count }, (_, index) => tool(`s${index}`, 'A'));
    const [turn] = groupMessagesByTurn(steps) as [AssistantTurn];
    const result = foldSteps(turn.activities, isExpanded);
    expect([result.earlier.length, result.shown.length]).toEqual([folded, shown]);
  });
});
