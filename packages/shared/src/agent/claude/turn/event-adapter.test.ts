/*
 * Feeds hand-built SDK messages to an adapter and compares the events that come back. Messages go
 * in one after another, because what one of them yields depends on what the adapter has kept from
 * those before it. The tables hold cases that need a single run of messages; the separate tests
 * look at what changes between calls or between turns, such as held text, running sub-agents,
 * compaction and token counts. Small builders fill in the fields that a case doesn't care about.
 */
import { beforeEach, expect, it } from 'vitest';
import { quote, say, tell } from '../../../i18n/say.ts';
import type { AgentEvent } from '../../backend/events.ts';
import { ClaudeEventAdapter } from './event-adapter.ts';
import type { SDKMessage } from '../sdk-types.ts';

/**
 * Made anew for each test, since the adapter keeps ids, usage and the context window, which would
 * otherwise leak from one test into the next.
 */
let adapter: ClaudeEventAdapter;
beforeEach(() => {
  adapter = new ClaudeEventAdapter({
    // Puts both arguments into the message, so that an expected 'rate_limit: why' proves that the
    // kind and the message's own text arrived.
    mapSDKError: async (kind, text) => ({ type: 'error', message: quote<string>(`${kind}: ${text}`).words }),
  });
  adapter.startTurn();
});

type Fields = Record<string, unknown>;
/**
 * The cast goes through unknown because the objects lack fields that the SDK's types demand. The
 * compiler therefore checks none of these shapes.
 */
const sdk = (fields: Fields) => fields as unknown as SDKMessage;
const stream = (event: Fields, parent: string | null = null) =>
  sdk({ type: 'stream_event', parent_tool_use_id: parent, event });
const text = (value: string) => ({ type: 'text', text: value });
const tool = (id: string, name: string, input: Fields = {}) => ({ type: 'tool_use', id, name, input });
/**
 * What is in "more" comes last and replaces whole fields. A case that passes its own message has
 * to repeat the content there, because the first argument is then lost.
 */
const assistant = (content: Fields[], more: Fields = {}) =>
  sdk({ type: 'assistant', uuid: 'uuid-1', parent_tool_use_id: null, message: { id: 'm1', content }, ...more });
const delta = (stop_reason: string) => stream({ type: 'message_delta', delta: { stop_reason } });
const result = (fields: Fields) => sdk({ type: 'result', usage: { input_tokens: 7, output_tokens: 3 }, ...fields });

/**
 * Awaits each message before the next one goes in; run side by side, they would reach the
 * adapter's state out of order.
 */
async function adaptAll(...messages: SDKMessage[]): Promise<AgentEvent[]> {
  const events: AgentEvent[] = [];
  for (const message of messages) events.push(...(await adapter.adapt(message)));
  return events;
}

/**
 * Reduces the events to pairs of text and isIntermediate and drops the others, so the table below
 * says nothing about errors or tools.
 */
const texts = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === 'text_complete' ? [[event.text, event.isIntermediate]] : []));

it.each([
  ['a stop for tools', [assistant([text('a')]), delta('tool_use')], [['a', true]]],
  ['a final stop', [assistant([text('a')]), delta('end_turn')], [['a', false]]],
  // The SDK sends every content block as a message of its own.
  [
    'two blocks of one message',
    [assistant([text('a')]), assistant([text('b')]), delta('end_turn')],
    [['a\n\nb', false]],
  ],
  [
    'two messages',
    [
      assistant([text('a')]),
      assistant([text('b')], { message: { id: 'm2', content: [text('b')] } }),
      delta('end_turn'),
    ],
    [['b', false]],
  ],
  [
    'an answer that ran into the output limit and went on',
    [assistant([text('Once up')]), delta('max_tokens'), assistant([text('on a time')]), delta('end_turn')],
    [['Once upon a time', false]],
  ],
  [
    'an answer that then failed',
    [assistant([text('a')]), assistant([text('why')], { error: 'unknown' })],
    [['a', false]],
  ],
  [
    'a sub-agent beside that of the agent',
    [assistant([text('mine')]), assistant([text('aside')], { parent_tool_use_id: 'task' })],
    [['aside', true]],
  ],
  ['a replayed message', [assistant([text('a')], { isReplay: true }), delta('end_turn')], []],
])('gives the text of %s', async (_name, messages, expected) => {
  expect(texts(await adaptAll(...messages))).toEqual(expected);
});

it('keeps the text of a message whose end was not streamed until the turn is flushed', async () => {
  // A result doesn't release the held text by itself: whoever runs the turn has to flush it.
  expect(texts(await adaptAll(assistant([text('a')]), result({ subtype: 'success' })))).toEqual([]);
  expect(adapter.flushPending()).toMatchObject({ text: 'a', isIntermediate: false, sdkMessageUuid: 'uuid-1' });
  // The first flush emptied the slot, so the same answer can't go out twice.
  expect(adapter.flushPending()).toBeUndefined();
});

it('announces a tool when it begins and again with its input', async () => {
  const begin = stream({ type: 'content_block_start', content_block: tool('t1', 'Bash') });
  const events = await adaptAll(
    begin,
    assistant([tool('t1', 'Bash', { command: 'ls' })]),
    assistant([tool('t1', 'Bash')]),
  );
  // Three messages give two starts: the streamed one with empty input, then the one that brings
  // the command. The third has nothing new to tell. An event of another type would show up as
  // false in this list.
  expect(events.map((event) => event.type === 'tool_start' && event.input)).toEqual([{}, { command: 'ls' }]);
});

// A parent of null says that the main agent made the call, while undefined leaves the question
// open, and only then does the adapter look at the running sub-agents.
it('puts a call that names no parent under the one sub-agent that runs, and none of the main agent', async () => {
  const parentOf = async (id: string, message: Fields = {}) => {
    const [start] = await adaptAll(assistant([tool(id, 'Read', { file_path: id })], message));
    // Gives false when no start came, so undefined can only mean a start without a parent.
    return start?.type === 'tool_start' && start.parentToolUseId;
  };
  // Spread over the builder's null, which would otherwise claim the call for the main agent.
  const unknown = { parent_tool_use_id: undefined };
  await adaptAll(assistant([tool('task', 'Agent', { prompt: 'x' })]));
  expect([await parentOf('beside'), await parentOf('within', unknown)]).toEqual([undefined, 'task']);
  await adaptAll(assistant([tool('task2', 'Task', { prompt: 'y' })]));
  // With both 'task' and 'task2' running there is no telling whose call it is, so it gets no
  // parent at all.
  expect(await parentOf('either', unknown)).toBeUndefined();
});

it.each<[string, SDKMessage, AgentEvent[]]>([
  [
    'the progress of a tool inside a sub-agent',
    sdk({
      type: 'tool_progress',
      tool_use_id: 't',
      tool_name: 'Read',
      parent_tool_use_id: 'p',
      elapsed_time_seconds: 4,
    }),
    [
      { type: 'task_progress', toolUseId: 'p', elapsedSeconds: 4 },
      { type: 'tool_start', toolName: 'Read', toolUseId: 't', input: {}, parentToolUseId: 'p' },
    ],
  ],
  [
    'a command that takes long',
    sdk({
      type: 'tool_progress',
      tool_use_id: 't-heartbeat-0',
      tool_name: 'Bash',
      parent_tool_use_id: 't',
      elapsed_time_seconds: 30,
      heartbeat: true,
    }),
    [{ type: 'task_progress', toolUseId: 't', elapsedSeconds: 30 }],
  ],
  [
    'a hook that waits for the user',
    sdk({
      type: 'tool_progress',
      tool_use_id: 'hook-PreToolUse-t-heartbeat-0',
      tool_name: 'PreToolUse',
      parent_tool_use_id: 't',
      elapsed_time_seconds: 30,
      heartbeat: true,
    }),
    [],
  ],
  [
    'a task whose end has an unknown name',
    sdk({ type: 'system', subtype: 'task_notification', task_id: 'b1', status: 'running' }),
    [{ type: 'task_completed', taskId: 'b1', status: 'completed' }],
  ],
  [
    'a failed call of the model',
    assistant([text('why')], { error: 'rate_limit' }),
    [{ type: 'error', message: quote<string>('rate_limit: why').words }],
  ],
  [
    'a failed turn without a reason',
    result({ subtype: 'error_during_execution' }),
    [
      { type: 'error', ...tell({ message: say('engine.turn.queryFailed') }) },
      expect.objectContaining({ type: 'complete' }) as never,
    ],
  ],
  [
    'a sign-in that failed',
    sdk({ type: 'auth_status', error: 'expired' }),
    [expect.objectContaining({ type: 'error' }) as never],
  ],
])('translates %s', async (_name, message, expected) => {
  // No case here streams a message_start, which is why the expected events bear no turnId.
  expect(await adaptAll(message)).toEqual(expected);
});

it('announces a compaction once, however often it is reported', async () => {
  const compacting = sdk({ type: 'system', subtype: 'status', status: 'compacting' });
  const over = sdk({ type: 'system', subtype: 'status', status: null, compact_result: 'failed' });
  // The second report is no news, and the one with a null status only ends the compaction. That
  // end is what makes the next report count again.
  expect(await adaptAll(compacting, compacting, over)).toHaveLength(1);
  expect(await adaptAll(compacting)).toHaveLength(1);
});

it("says once that a server repeats its calls' ids, and takes a sub-agent's for its own", async () => {
  const begin = (id: string, parent?: string) =>
    stream({ type: 'content_block_start', content_block: tool(id, 'Bash') }, parent ?? null);
  // Keeps only the messages of info events; the tool starts that come along don't matter here.
  const notices = async (...messages: SDKMessage[]) =>
    (await adaptAll(...messages)).flatMap((event) => (event.type === 'info' ? event.message : []));
  const inputs = assistant([tool('a', 'Bash', { command: 'ls' })]);
  // The id 'a' comes twice within this turn, but the second time under the parent 'p', and that is
  // not held against the server.
  expect(await notices(begin('a'), inputs, begin('a', 'p'), begin('b'))).toEqual([]);
  adapter.startTurn();
  // Both ids return in a new turn, yet there is one notice. It takes a memory that outlives the
  // turn to see this.
  expect(await notices(begin('a'), begin('b'))).toEqual([say('engine.notice.repeatedCallIds').words]);
});

it('names the folder that Windows lacks', async () => {
  const error = "ENOENT: no such file or directory, scandir 'D:\\x\\skills'";
  const [first] = await adaptAll(result({ subtype: 'error_during_execution', errors: [error] }));
  expect(first).toMatchObject({ type: 'typed_error', error: { title: 'Windows Setup Required' } });
  // JSON.stringify doubles each backslash of the path, and the literal here doubles them once
  // more.
  expect(JSON.stringify(first)).toContain('D:\\\\x\\\\skills');
});

it('counts what the last request put into the context, and the whole run over all models', async () => {
  const usage = { input_tokens: 10, cache_read_input_tokens: 100, cache_creation_input_tokens: 5, output_tokens: 1 };
  const model = {
    inputTokens: 40,
    outputTokens: 9,
    cacheReadInputTokens: 300,
    cacheCreationInputTokens: 6,
    contextWindow: 200_000,
  };
  const end = result({ subtype: 'success', total_cost_usd: 0.5, modelUsage: { a: model, b: { inputTokens: 2 } } });
  const [update, complete] = await adaptAll(assistant([], { message: { id: 'm', content: [], usage } }), end);
  // 10 fresh, 100 read from the cache and 5 written to it make 115; the output token is left out.
  // No result has named a context window yet, so none is given.
  expect(update).toEqual({ type: 'usage_update', usage: { inputTokens: 115 } });
  // The context counts come from the last request, the run's from modelUsage: 40 + 2 input tokens
  // over both models, and 300 cached ones from the first alone.
  expect(complete).toMatchObject({
    usage: {
      inputTokens: 115,
      cacheReadTokens: 100,
      costUsd: 0.5,
      contextWindow: 200_000,
      runInputTokens: 42,
      runCacheReadTokens: 300,
    },
  });
  adapter.startTurn();
  const [next] = await adaptAll(assistant([], { message: { id: 'm', content: [], usage } }));
  // The window learned from the last result survives the start of a turn, so this update has it
  // before any new result.
  expect(next).toEqual({ type: 'usage_update', usage: { inputTokens: 115, contextWindow: 200_000 } });

  // The user has chosen another model since; the SDK goes on counting for the first.
  const modelUsage = { a: model, b: { ...model, contextWindow: 1_000_000 }, c: model };
  // The message names 'b' as its model, so the window of 'b' is taken, though two other models
  // report 200,000.
  const changed = assistant([], { message: { id: 'm', model: 'b', content: [], usage } });
  const events = await adaptAll(changed, result({ subtype: 'success', modelUsage }));
  expect(events.at(-1)).toMatchObject({ type: 'complete', usage: { contextWindow: 1_000_000 } });
});
