/*
 * Checks the reducer for agent events by replaying short event sequences against a small
 * hand-built session. The builders fill in defaults, and `run` passes the state that one event
 * returns on to the next, collecting effects on the way, so a test can look at messages, session
 * fields, the streaming buffer and effects at the end. Several tests compare with `toBe` instead
 * of `toEqual`, because subscribers notice a change by object identity. The last groups call
 * `processEvent`, `applyQuestionEvent` and the helpers directly where `run` would hide what is
 * being tested.
 */
import type { Message, StoredAttachment } from '@velto/core/index';
import { describe, expect, it } from 'vitest';
import type { Session } from '../../shared/types.ts';
import { sendFailureId } from './helpers.ts';
import {
  appendMessage,
  applyQuestionEvent,
  createEmptySession,
  findStreamingMessage,
  generateMessageId,
  processEvent,
  updateMessageAt,
  type AgentEvent,
  type Effect,
  type SessionState,
  type StreamingState,
} from './index.ts';

/**
 * The conditional type distributes over the union, so each event type keeps its own fields. A
 * plain `Omit` on the union would leave just the keys that the variants share, and literals such
 * as `{ type: 'text_delta', delta }` would no longer type-check.
 */
type EventFields<Event = AgentEvent> = Event extends AgentEvent ? Omit<Event, 'sessionId'> : never;

/**
 * The defaults matter to the tests: `timestamp: 100` is the base for the time windows of user
 * messages, and the fixed id means that a test with several messages to tell apart must name them
 * itself.
 */
const message = (fields: Partial<Message>): Message => ({
  id: 'm',
  role: 'assistant',
  content: '',
  timestamp: 100,
  ...fields,
});
/**
 * `lastMessageAt` starts at 1, far below any clock reading, so a test can tell whether an event
 * moved it. `fields` is spread last and wins over the defaults.
 */
const session = (messages: Message[] = [], fields: Partial<Session> = {}): Session => ({
  ...createEmptySession('s1', 'w1'),
  lastMessageAt: 1,
  messages,
  ...fields,
});

/** Feeds events one after the other, as the window does. */
function run(start: Session, events: EventFields[], streaming: StreamingState | null = null) {
  // The streaming buffer travels beside the session, so deltas of one run build on each other. A
  // second `run` starts with an empty buffer unless one is passed in.
  let state: SessionState = { session: start, streaming };
  const effects: Effect[] = [];
  for (const event of events) {
    // The cast is needed because spreading a union member and adding `sessionId` gives a type that
    // TypeScript does not match to `AgentEvent` again.
    const result = processEvent(state, { ...event, sessionId: 's1' } as AgentEvent);
    state = result.state;
    // Effects are gathered over the whole sequence, so an empty list at the end means that no
    // event in it asked for one.
    effects.push(...result.effects);
  }
  return { ...state, messages: state.session.messages, effects };
}

/**
 * The empty text, empty id and zero time are falsy on purpose: the handler then falls back to the
 * streamed text, a generated id and the clock. A test passes what it wants to see used.
 */
const complete = (fields: object) =>
  ({ type: 'text_complete', text: '', messageId: '', timestamp: 0, ...fields }) as EventFields;
/**
 * Start and result share the id `t1`, with the start at 5 and the result at 6. The order of these
 * times decides whether a repeated start belongs to a known call or opens a new one.
 */
const toolStart = (fields: object = {}) =>
  ({ type: 'tool_start', toolUseId: 't1', toolName: 'Bash', timestamp: 5, ...fields }) as EventFields;
const toolResult = (fields: object = {}) =>
  ({ type: 'tool_result', toolUseId: 't1', result: 'done', timestamp: 6, ...fields }) as EventFields;

describe('streamed text', () => {
  it('collects deltas in one message and finalises it in place under the id of the server', () => {
    // The user message takes index 0, so the streamed answer is expected at index 1. The first
    // delta creates it with 'Hel' and the second extends it to 'Hello'.
    const { messages, streaming } = run(session([message({ id: 'u', role: 'user' })]), [
      { type: 'text_delta', delta: 'Hel', turnId: 'T' },
      { type: 'text_delta', delta: 'lo', turnId: 'T' },
    ]);
    expect(messages[1]).toMatchObject({ content: 'Hello', isStreaming: true, isPending: true, turnId: 'T' });
    expect(streaming).toEqual({ content: 'Hello', turnId: 'T' });

    // The buffer is null in this second run, so the message is found by its turn and its streaming
    // flag alone. The event's own text, 'Hello!', replaces the collected 'Hello'.
    const done = run(session(messages), [complete({ text: 'Hello!', turnId: 'T', messageId: 'M', timestamp: 200 })]);
    expect(done.messages).toHaveLength(2);
    expect(done.messages[1]).toMatchObject({
      id: 'M',
      content: 'Hello!',
      timestamp: 200,
      isStreaming: false,
      isPending: false,
    });
    // A final text counts as activity in the session, so the time moves up from 1. An intermediate
    // one leaves it, as the test on texts between tool calls shows.
    expect(done.session.lastMessageAt).toBeGreaterThan(1);
    expect(done.streaming).toBeNull();
  });

  // The completing event has an empty text, so the buffer's 'a' + 'b' is written. Without that
  // fallback a finished answer could lose what the user has already read.
  it('takes the collected text when the final event has none', () => {
    const { messages } = run(session(), [
      { type: 'text_delta', delta: 'a', turnId: 'T' },
      { type: 'text_delta', delta: 'b', turnId: 'T' },
      complete({ turnId: 'T' }),
    ]);
    expect(messages.map(({ content }) => content)).toEqual(['ab']);
  });

  it('keeps texts between tool calls apart, and writes a final one without deltas into the last of them', () => {
    const intermediate = (text: string, messageId: string) =>
      complete({ text, messageId, turnId: 'T', isIntermediate: true });
    // When 'two' arrives, the assistant message of the turn is 'one', which is settled and
    // intermediate just like the event. That combination rules it out as a target, so a second
    // message is appended.
    const two = run(session(), [intermediate('one', 'a'), intermediate('two', 'b')]);
    expect(two.messages.map(({ content }) => content)).toEqual(['one', 'two']);
    expect(two.session.lastMessageAt).toBe(1);

    // Here the event is not intermediate, so the message 'one' is a valid target: it is
    // overwritten, takes the id 'z' and loses its intermediate flag. Appending instead would leave
    // two messages.
    const final = run(session([message({ id: 'a', turnId: 'T', isIntermediate: true, content: 'one' })]), [
      complete({ text: 'answer', messageId: 'z', turnId: 'T' }),
    ]);
    expect(final.messages).toEqual([
      expect.objectContaining({ id: 'z', content: 'answer', isIntermediate: undefined }),
    ]);
  });

  // No streaming message belongs to turn 'other', so the search falls back to the last streaming
  // one, which is of turn 'T'. The differing turn makes 'The ' replace 'The ans' and moves the
  // message to 'other'; the next delta then matches and gives 'The answer'.
  it('replaces a text that broke off by the next attempt at it', () => {
    const { messages } = run(session(), [
      { type: 'text_delta', delta: 'The ans', turnId: 'T' },
      { type: 'text_delta', delta: 'The ', turnId: 'other' },
      { type: 'text_delta', delta: 'answer', turnId: 'other' },
    ]);
    expect(messages.map(({ content }) => content)).toEqual(['The answer']);
  });

  // An intermediate text is not written over another, so the handler tries to append.
  // `appendMessage` finds the id 'M' already present and returns the session it was given, which
  // `toBe` proves.
  it('refuses a completed text that is already there', () => {
    const known = session([message({ id: 'M', turnId: 'T', isIntermediate: true })]);
    expect(run(known, [complete({ messageId: 'M', turnId: 'T', isIntermediate: true })]).session).toBe(known);
  });
});

describe('tools', () => {
  // The first start leaves the call open, and a start for an open call updates its details. The
  // empty input is thereby replaced by the full one, and the count stays at one message.
  it('is one message, however often its start is announced', () => {
    const { messages } = run(session(), [toolStart({ toolInput: {} }), toolStart({ toolInput: { command: 'ls' } })]);
    expect(messages).toEqual([expect.objectContaining({ toolInput: { command: 'ls' }, toolStatus: 'executing' })]);
  });

  // The outcome comes from the flag or from the text. Leading blanks before 'Error:' do not hide
  // an error, but the match is case-sensitive, so 'ERROR:' in capitals passes as ordinary output.
  it.each([
    ['plain text', { result: 'ok' }, 'completed', false],
    ['a flagged error', { result: 'no', isError: true }, 'error', true],
    ['a text that reads like an error', { result: '  Error: broken' }, 'error', true],
    ['capitals', { result: 'ERROR: broken' }, 'completed', false],
  ])('tells the outcome of %s', (_name, fields, toolStatus, isError) => {
    expect(run(session(), [toolStart(), toolResult(fields)]).messages[0]).toMatchObject({ toolStatus, isError });
  });

  it('does not call a result that was saved to a file an error', () => {
    // The text opens with '[ERROR]' and yet the call has succeeded: the output was just too long
    // to pass on. The error code tells this case apart while `isError` stays false.
    const result = '[ERROR] too long. Full output saved to /tmp/x';
    expect(run(session(), [toolStart(), toolResult({ result })]).messages[0]).toMatchObject({
      toolStatus: 'completed',
      isError: false,
      errorCode: 'response_too_large',
    });
  });

  // The result creates a message at time 6. The start, at 5, is not later than that, so it fills
  // in name and input on the same message and leaves the status at 'completed'.
  it('makes a message of a result without a start, which a late start completes', () => {
    const { messages } = run(session(), [toolResult(), toolStart({ toolInput: { a: 1 } })]);
    expect(messages).toMatchObject([{ toolName: 'Bash', toolStatus: 'completed', toolInput: { a: 1 } }]);
  });

  it('keep calls apart to which the server gave the same id', () => {
    // The first call is closed by its result, and this start at 7 is later than the known 5, so it
    // opens a second message. The result 'two' must then reach the newer call and leave 'done' on
    // the older one.
    const later = [toolStart({ toolInput: { a: 2 }, timestamp: 7 }), toolResult({ result: 'two' })];
    const { messages } = run(session(), [toolStart({ toolInput: { a: 1 } }), toolResult(), ...later]);
    expect(messages.map(({ toolInput, toolResult: result }) => [toolInput, result])).toEqual([
      [{ a: 1 }, 'done'],
      [{ a: 2 }, 'two'],
    ]);
  });

  it('closes the calls of a sub-agent when its task ends', () => {
    // Both children point to `t1` and get no result of their own. One result for the parent has to
    // close them, or they would go on showing as running.
    const child = (toolUseId: string) => toolStart({ toolUseId, toolName: 'Read', parentToolUseId: 't1' });
    const { messages } = run(session(), [toolStart({ toolName: 'Agent' }), child('c1'), child('c2'), toolResult()]);
    expect(messages.map(({ toolStatus }) => toolStatus)).toEqual(['completed', 'completed', 'completed']);
  });

  it('keeps a background task running through results and the end of its turn until it completes', () => {
    // The tool result arrives while the task still runs: its text is stored, but the status stays
    // 'backgrounded'. The end of the turn does not settle it either.
    const started = run(session(), [
      toolStart({ toolName: 'Task' }),
      { type: 'task_backgrounded', toolUseId: 't1', taskId: 'k1' },
      toolResult(),
      { type: 'complete' },
    ]);
    expect(started.messages[0]).toMatchObject({ toolStatus: 'backgrounded', toolResult: 'done' });
    // The completing event carries no tool id, so the call is found through the `taskId` that was
    // stored when it went to the background. A stopped task ends as 'completed', and its earlier
    // result 'done' is replaced.
    const stopped = run(started.session, [
      { type: 'task_completed', taskId: 'k1', status: 'stopped', summary: 'Build' },
    ]);
    expect(stopped.messages[0]).toMatchObject({ toolStatus: 'completed', toolResult: 'Background task stopped' });
  });

  // An unknown id must give back the very same session, so that frequent progress events do not
  // cause needless redraws.
  it('ignores progress of an unknown call', () => {
    const known = session();
    expect(run(known, [{ type: 'task_progress', toolUseId: 'x', elapsedSeconds: 3 }]).session).toBe(known);
  });
});

describe('the end of a turn', () => {
  // A function and not a constant, because one test pushes further messages into the array. It
  // covers the kinds of open message that the end of a turn has to deal with: queued, status,
  // streaming text, running tool and background shell.
  const busy = () =>
    session([
      message({ id: 'q', role: 'user', isQueued: true }),
      message({ id: 'status', role: 'status' }),
      message({ id: 'text', isPending: true, isStreaming: true }),
      message({ id: 'tool', role: 'tool', toolUseId: 't1', toolStatus: 'executing' }),
      message({ id: 'shell', role: 'tool', toolStatus: 'backgrounded', isBackground: true, shellId: 'b' }),
    ]);

  it('settles tools, and keeps what the event does not carry', () => {
    // `hasUnread` is set but missing from the first event, so it must survive. The second run,
    // which does carry `false`, shows that an explicit value is applied and not mistaken for a
    // missing one.
    const start = { ...busy(), hasUnread: true, currentStatus: { message: 'x' } };
    const done = run(start, [{ type: 'complete' }]);
    // The status line is dropped, which leaves user message, text, tool and shell, so `slice(2)`
    // is the tool and the shell. The background shell is settled with the turn, unlike a
    // background task that is known by its `taskId`.
    expect(done.messages.map(({ toolStatus }) => toolStatus).slice(2)).toEqual(['completed', 'completed']);
    // After a plan or a question the turns of waiting messages are still to come.
    expect(done.messages[0]?.isQueued).toBe(true);
    expect(done.session).toMatchObject({ isProcessing: false, hasUnread: true, currentStatus: undefined });
    expect(run(start, [{ type: 'complete', hasUnread: false }]).session.hasUnread).toBe(false);
  });

  it('fails running tools and appends the error', () => {
    // Index 2 is the tool because the status line is gone. `lastMessageRole` stays 'user' although
    // an error message is appended after it.
    const failed = run({ ...busy(), lastMessageRole: 'user' }, [{ type: 'error', error: 'lost' }]);
    expect(failed.messages[2]).toMatchObject({ toolStatus: 'error', toolResult: 'Error occurred', isError: true });
    expect(failed.messages.at(-1)).toMatchObject({ role: 'error', content: 'lost' });
    expect(failed.session).toMatchObject({ isProcessing: false, lastMessageRole: 'user' });
  });

  // The title goes in front of the message with a colon. An empty title must not leave a bare ': '
  // before the text, hence the second row.
  it.each([
    ['Refused', 'Refused: no key'],
    ['', 'no key'],
  ])('words a typed error titled %j', (title, content) => {
    const actions = [{ key: 'c', label: 'Compact', command: '/compact' }];
    const error = { code: 'invalid_api_key', title, message: 'no key', actions };
    expect(run(session(), [{ type: 'typed_error', error }]).messages[0]).toMatchObject({
      content,
      errorCode: 'invalid_api_key',
      errorActions: actions,
    });
  });

  it('gives queued texts and their files back when the user stops', () => {
    const notice = message({ id: 'notice', role: 'info', content: 'Response interrupted' });
    const start = busy();
    const attachments = [{ name: 'a.pdf', storedPath: '/s/1_a.pdf' } as StoredAttachment];
    // The file hangs on two queued messages, 'b' and the still pending 'c', but is expected back
    // once. The text to restore comes from the event and the files from the messages, which is why
    // 'a' is restored though no message has that content.
    start.messages.push(message({ id: 'b', role: 'user', content: 'b', isQueued: true, attachments }));
    start.messages.push(message({ id: 'c', role: 'user', isQueued: true, isPending: true, attachments }));
    const stopped = run(start, [{ type: 'interrupted', message: notice, queuedMessages: ['a', 'b'] }]);
    expect(stopped.messages.map(({ id }) => id)).toEqual(['text', 'tool', 'shell', 'notice']);
    expect(stopped.messages[0]).toMatchObject({ isPending: false, isStreaming: false });
    expect(stopped.messages[1]).toMatchObject({ toolStatus: 'error', toolResult: 'Interrupted' });
    // Texts are joined with a blank line between them, so 'a' and 'b' become 'a\n\nb' in the
    // input.
    expect(stopped.effects).toEqual([{ type: 'restore_input', text: 'a\n\nb', attachments }]);
    // Without `queuedMessages` there is nothing to give back, and no effect may be sent, even
    // though the session holds a queued message.
    expect(run(busy(), [{ type: 'interrupted', message: notice }]).effects).toEqual([]);
  });

  // The queued message and the status line disappear here too, and nothing is appended in their
  // place. The list of files is empty, not missing, when the queued message had none.
  it('gives them back as well when a stop needs no notice', () => {
    const stopped = run(busy(), [{ type: 'interrupted', queuedMessages: ['a'] }]);
    expect(stopped.messages.map(({ id }) => id)).toEqual(['text', 'tool', 'shell']);
    expect(stopped.effects).toEqual([{ type: 'restore_input', text: 'a', attachments: [] }]);
  });

  // The second event takes over the message of the first, so one line remains. The current status
  // must be cleared as well, or the session would go on showing a compaction that has ended.
  it('turns the line about a running compaction into its notice', () => {
    const compacted = run(session(), [
      { type: 'status', message: 'Compacting', statusType: 'compacting' },
      { type: 'info', message: 'Compacted', statusType: 'compaction_complete' },
    ]);
    expect(compacted.messages).toEqual([
      expect.objectContaining({ role: 'info', content: 'Compacted', statusType: 'compaction_complete' }),
    ]);
    expect(compacted.session.currentStatus).toBeUndefined();
  });

  it('takes back the notice that a session is not saved, once it is', () => {
    // `as const` keeps `type`, `level` and `statusType` as literals; widened to `string`, the
    // object would not fit the event type.
    const failed = { type: 'info', message: 'Not saved: disk full', level: 'error', statusType: 'not_saved' } as const;
    const { messages } = run(session(), [failed, { type: 'info', message: 'Other' }, { type: 'saved_again' }]);
    expect(messages.map(({ content }) => content)).toEqual(['Other']);
  });
});

describe('user messages', () => {
  const sent = (id: string, fields: Partial<Message> = {}) =>
    message({ id, role: 'user', content: 'yes', isPending: true, ...fields });
  // The server's message has the id 'server', its own and not that of the provisional message. A
  // match therefore needs the `optimisticMessageId`, or the same text close enough in time.
  const confirm = (status: string, fields: object = {}, content = 'yes', timestamp = 100) =>
    ({
      type: 'user_message',
      status,
      message: message({ id: 'server', role: 'user', content, timestamp }),
      ...fields,
    }) as EventFields;

  // The text and the time both differ widely here, so the id alone makes the match. The message
  // takes the confirmed content but stays under 'mine', so what refers to it by that id still
  // finds it.
  it('confirms the provisional message, as the engine has it, and keeps its id', () => {
    const { messages, session: next } = run(session([sent('mine')], { isProcessing: false }), [
      confirm('accepted', { optimisticMessageId: 'mine' }, 'changed', 99_999),
    ]);
    expect(messages).toEqual([
      expect.objectContaining({ id: 'mine', content: 'changed', isPending: false, isQueued: false }),
    ]);
    expect(next.isProcessing).toBe(true);
  });

  it('takes back the error of a message that arrived after all', () => {
    // The id of the error is derived from the id of the message that failed, which is how the
    // confirmation finds the error to remove.
    const failed = message({ id: sendFailureId('mine'), role: 'error' });
    const { messages } = run(session([sent('mine'), failed]), [confirm('accepted', { optimisticMessageId: 'mine' })]);
    expect(messages.map(({ id }) => id)).toEqual(['mine']);
  });

  // Text and time are the same for both, so a search by content could pick 'first'. The id leaves
  // that one pending and settles 'second'.
  it('confirms the right one of two equal messages sent at once', () => {
    const { messages } = run(session([sent('first'), sent('second')]), [
      confirm('accepted', { optimisticMessageId: 'second' }),
    ]);
    expect(messages.map(({ isPending }) => isPending)).toEqual([true, false]);
  });

  // Equal texts count as one message if they are less than 5000 ms apart and the first is still
  // pending: 4999 gives one message, exactly 5000 gives two. A confirmed message does not absorb
  // another, however close, since a user may send the same word twice.
  it.each([
    [4999, true, 1],
    [4999, false, 2],
    [5000, true, 2],
  ])('takes an equal text %i ms after one on its way (%s) for %i message(s)', (apart, isPending, count) => {
    expect(
      run(session([sent('mine', { isPending })]), [confirm('accepted', {}, 'yes', 100 + apart)]).messages,
    ).toHaveLength(count);
  });

  // The confirmation of a queued message marks it as waiting but must not make the session look
  // idle.
  it('goes on showing the running turn when a message is queued', () => {
    const queued = run(session([]), [confirm('queued')]);
    expect(queued.messages[0]?.isQueued).toBe(true);
    expect(queued.session.isProcessing).toBe(true);
  });

  // In each row the message stands before the open tool and has to move behind it. 'processing'
  // starts a new turn and so completes the tool, while 'accepted' joins the running one and leaves
  // it executing. The last row has no queue flag, so the pending flag is what shows that the
  // message was still waiting.
  it.each([
    ['gets its own turn, which closes what the one before left open', true, 'processing', 'completed'],
    ['is read in the running turn', true, 'accepted', 'executing'],
    ['was overtaken on its way to the engine', undefined, 'accepted', 'executing'],
  ])('puts a message that waited before its answer when it %s', (_name, isQueued, status, toolStatus) => {
    const open = message({ id: 'tool', role: 'tool', toolStatus: 'executing' });
    const { messages } = run(session([sent('server', { isQueued }), open]), [confirm(status)]);
    expect(messages).toMatchObject([
      { id: 'tool', toolStatus },
      { id: 'server', isQueued: false },
    ]);
  });

  // This message is neither queued nor pending, so its work already follows it. Moving it to the
  // end would put the tool call before the request that caused it.
  it('leaves a message that runs again ahead of what was done for it', () => {
    const work = message({ id: 'tool', role: 'tool' });
    const { messages } = run(session([sent('server', { isPending: false }), work]), [confirm('processing')]);
    expect(messages.map(({ id }) => id)).toEqual(['server', 'tool']);
  });

  // `isQueued: false` tells that the wait is already over. The late event must neither set the
  // flag again nor turn `isProcessing` back on.
  it('ignores a late "queued"', () => {
    const known = session([sent('server', { isQueued: false })], { isProcessing: false });
    expect(run(known, [confirm('queued')]).session).toBe(known);
  });
});

describe('requests and metadata', () => {
  // The first outcome stands: the later success finds a request that is no longer pending and
  // leaves both the status and the error text.
  it('settles a pending sign-in once', () => {
    const request = message({ role: 'auth-request', authRequestId: 'r', authStatus: 'pending' });
    const failed = { type: 'auth_completed', requestId: 'r', success: false, error: 'no' } as const;
    const { messages } = run(session(), [
      { type: 'auth_request', message: request } as EventFields,
      failed,
      { ...failed, success: true },
    ]);
    expect(messages[0]).toMatchObject({ authStatus: 'failed', authError: 'no' });
  });

  it('shows the account of a sign-in at once', () => {
    const known = session([message({ role: 'auth-request', authRequestId: 'r', authStatus: 'pending' })]);
    const email = 'ada@example.com';
    const { messages } = run(known, [{ type: 'auth_completed', requestId: 'r', success: true, email }]);
    expect(messages[0]).toMatchObject({ authStatus: 'completed', authEmail: email });
  });

  // The update is merged, so the counts it leaves out keep their values and `inputTokens` goes
  // from 1 to 9. The context window is the exception: left out, it is dropped, since an old size
  // could be wrong for the present model.
  it('forgets the context window that a usage update no longer names', () => {
    const usage = { inputTokens: 1, outputTokens: 2, totalTokens: 3, contextTokens: 4, costUsd: 5, contextWindow: 6 };
    const next = run(session([], { tokenUsage: usage }), [{ type: 'usage_update', tokenUsage: { inputTokens: 9 } }]);
    expect(next.session.tokenUsage).toEqual({
      inputTokens: 9,
      outputTokens: 2,
      totalTokens: 3,
      contextTokens: 4,
      costUsd: 5,
    });
  });

  // Each row gives an event, the fields before it and the fields expected after. A `null` in an
  // event clears a field to `undefined`, while a field that the event leaves out, such as
  // `taskSlug` or `supportsBranching`, keeps its value.
  it.each<[EventFields, Partial<Session>, Partial<Session>]>([
    [{ type: 'title_generated', title: 'T' }, { isRegeneratingTitle: true }, { name: 'T', isRegeneratingTitle: false }],
    [{ type: 'session_model_changed', model: null }, { model: 'm' }, { model: undefined }],
    [
      { type: 'connection_changed', connectionSlug: 'c' },
      { supportsBranching: true },
      { llmConnection: 'c', supportsBranching: true },
    ],
    [
      { type: 'session_metadata_changed', changes: { taskNodeCount: 3, kanbanColumn: null } },
      { taskSlug: 'k', kanbanColumn: 'done' },
      { taskNodeCount: 3, taskSlug: 'k', kanbanColumn: undefined },
    ],
    [{ type: 'session_unarchived' }, { isArchived: true, archivedAt: 1 }, { isArchived: false, archivedAt: undefined }],
    [
      { type: 'session_unshared' },
      { sharedUrl: 'u', sharedId: 'i', shareMode: 'full' },
      { sharedUrl: undefined, sharedId: undefined, shareMode: undefined },
    ],
  ])('applies %j', (event, before, after) => {
    expect(run(session([], before), [event]).session).toMatchObject(after);
  });

  // Called without `run`, which builds a new object around the state and would hide whether the
  // state itself came back unchanged.
  it('hands requests on and leaves the state as it is', () => {
    const state: SessionState = { session: session(), streaming: null };
    const request = { requestId: 'p', sessionId: 's1', toolName: 'Bash', command: 'ls', description: '' };
    const result = processEvent(state, { type: 'permission_request', sessionId: 's1', request });
    expect(result.state).toBe(state);
    expect(result.effects).toEqual([{ type: 'permission_request', request }]);
  });

  it('tells subscribers of events that change nothing', () => {
    const known = session();
    const refused = run(known, [{ type: 'working_directory_error', error: 'no such folder' }]);
    expect(refused.effects).toEqual([{ type: 'toast_error', message: 'no such folder' }]);
    // Both cases must give a session that is equal in content but a new object: the refused
    // folder, and a type that the table does not know.
    for (const next of [refused.session, run(known, [{ type: 'from_the_future' } as never]).session]) {
      expect(next).toEqual(known);
      expect(next).not.toBe(known);
    }
  });

  it('shows a question with its answer', () => {
    const question = message({ role: 'question-request', questionRequestId: 'q', questionStatus: 'pending' });
    const request = { requestId: 'q', sessionId: 's1', question: '?', allowFreeText: true };
    // Called directly because `processEvent` answers question events with a mere copy of the
    // session. The answer is applied to the session that the request returned, as it looks for the
    // message by its request id.
    const asked = applyQuestionEvent(session(), {
      type: 'question_request',
      sessionId: 's1',
      message: question,
      request,
    });
    const answered = {
      type: 'question_answered',
      sessionId: 's1',
      requestId: 'q',
      answer: 'blue',
      cancelled: false,
    } as const;
    expect(applyQuestionEvent(asked, answered).messages[0]).toMatchObject({
      questionStatus: 'answered',
      questionAnswer: 'blue',
    });
  });
});

describe('helpers', () => {
  it('keeps identity where nothing changes', () => {
    const known = session([message({ id: 'a' })]);
    expect(appendMessage(known, message({ id: 'a' }))).toBe(known);
    // With one message in the list, -1 and 1 lie just outside it on either side. Callers can thus
    // pass on the -1 of a failed search without a check of their own.
    expect(updateMessageAt(known, -1, {})).toBe(known);
    expect(updateMessageAt(known, 1, {})).toBe(known);
  });

  // Turn 'C' matches neither message, so the later of the two streaming ones is taken, at index 1.
  // An empty list gives -1.
  it('finds the streaming text by turn, else the last one', () => {
    const messages = [message({ turnId: 'A', isStreaming: true }), message({ turnId: 'B', isStreaming: true })];
    expect(findStreamingMessage(messages, 'A')).toBe(0);
    expect(findStreamingMessage(messages, 'C')).toBe(1);
    expect(findStreamingMessage([], 'C')).toBe(-1);
  });

  it('counts ids up', () => {
    // The counter is the third part of the id. It is shared by the whole module and earlier tests
    // have already raised it, so the test compares two neighbours and not fixed numbers.
    const counter = () => Number(generateMessageId().split('-')[2]);
    const first = counter();
    expect(counter()).toBe(first + 1);
  });
});
