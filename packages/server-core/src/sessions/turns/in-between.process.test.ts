/*
 * Runs a server against one scripted model and checks what becomes of work that outlasts a turn,
 * is stopped, or ends between turns. `answer` picks the model's reply by the words in a request,
 * so a test steers the agent through the message it sends and through `report` and `release`.
 * Background commands loop until the `release` file exists, and a test ends them by writing it.
 * The tests share a home, a model and a list of events that is never emptied, which is why events
 * are counted by session.
 */
import type { Message } from '@velto/core/index';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { WsRpcClient } from '../../transport/ws-rpc-client.ts';

const C = RPC_CHANNELS.sessions;
const events: SessionEvent[] = [];
let home: TestHome;
let model: FakeModelServer;
let server: TestServer;
let client: WsRpcClient;
let workspaceId: string;
/** What the agent does when it hears that its sub-agent is done. */
let report: ScriptedTurn;
/** The sub-agent works until this file exists. */
let release: string;

/**
 * The first branch that matches wins, so the order matters: a request that holds both "Hello" and
 * a task notification gets "Done.", not `report`. `release` is put into a command when the model
 * answers; setting it later does not move a shell that already runs.
 */
function answer({ body }: RecordedRequest): ScriptedTurn {
  if (!(body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
  const messages = body.messages as { role: string }[];
  const all = JSON.stringify(messages);
  // What came after the model's last reply. For user, assistant, user the index is 1 and the slice
  // starts at 2; without a reply it is -1, and the slice starts at 0 and takes everything.
  const last = JSON.stringify(messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1));
  // The agent's own conversation holds "SUBTASK" too, in the tool call that started the sub-agent.
  // Only the request that led to it tells the two apart.
  if (all.includes('SUBTASK') && !/Start research|Ask a helper/.test(all)) {
    const command = `until [ -e ${release} ]; do sleep 0.05; done`;
    return last.includes('tool_result') ? { text: 'Found it' } : { tools: [{ name: 'Bash', input: { command } }] };
  }
  if (last.includes('Hello')) return { text: 'Done.' };
  if (last.includes('Wait for the job')) return { text: '' };
  if (last.includes('answered your question')) return { text: 'Thanks.' };
  if (last.includes('tool_result')) {
    // Looks in `all`, since by the time a tool result arrives the user's request lies before the
    // last reply and is no longer in `last`.
    return { text: 'It runs.', ...(all.includes('and tell') && { stallAfter: 1 }) };
  }
  if (last.includes('Start a server')) {
    // `$$` is the shell's own process id, which a test reads to see whether the shell still lives.
    // The "-done" file appears only if the shell was still there when `release` was written.
    const command = `echo $$ > ${release}-pid; until [ -e ${release} ]; do sleep 0.05; done; touch ${release}-done`;
    return { tools: [{ name: 'Bash', input: { command, run_in_background: true } }] };
  }
  if (last.includes('Start a job')) {
    // Here the shell itself puts the loop in the background, with its output sent away, so the
    // tool call returns at once without `run_in_background`.
    const command = `(until [ -e ${release} ]; do sleep 0.05; done; touch ${release}-done) >/dev/null 2>&1 &`;
    return { tools: [{ name: 'Bash', input: { command } }] };
  }
  if (last.includes('Tell a story')) return { text: 'word '.repeat(50), stallAfter: 2 };
  if (/Start research|Ask a helper/.test(last)) {
    const input = { description: 'Research', prompt: 'SUBTASK', subagent_type: 'general-purpose' };
    // "Start research" gives true, and the sub-agent outlives the turn; "Ask a helper" gives
    // false, and the agent waits for it.
    return { tools: [{ name: 'Agent', input: { ...input, run_in_background: last.includes('Start') } }] };
  }
  return last.includes('task-notification') ? report : { text: 'Done.' };
}

beforeAll(async () => {
  home = makeTestHome();
  model = await startFakeAnthropic(answer);
  await seedConnection(home, model.url);
  server = await startTestServer(home);
  // A window is opened on a workspace, whose id must be asked for first. This client does only
  // that.
  const first = await server.connect();
  workspaceId = ((await first.invoke(RPC_CHANNELS.workspaces.GET)) as { id: string }[])[0]!.id;
  first.destroy();
  client = await server.connect(workspaceId);
  client.on(C.EVENT, (event) => events.push(event as SessionEvent));
});

afterAll(async () => {
  // If the set-up fails halfway, the later ones are still undefined, and the earlier ones must be
  // ended all the same.
  client?.destroy();
  await server?.stop();
  await model?.close();
  home?.dispose();
});

const read = async (id: string) => (await client.invoke(C.GET_MESSAGES, id)) as Session;
const line = ({ role, content, parentToolUseId }: Message) => `${parentToolUseId ? 'sub-agent' : role}: ${content}`;
const lines = async (id: string) => (await read(id)).messages.filter(({ role }) => role !== 'tool').map(line);
const count = (id: string, type: string) =>
  events.filter((event) => event.sessionId === id && event.type === type).length;
/**
 * `times` counts from the start of the session, not from this call: after one finished turn,
 * waiting for the next takes 2.
 */
const heard = (id: string, type: string, times = 1) =>
  vi.waitFor(() => expect(count(id, type)).toBeGreaterThanOrEqual(times));
/** Without a name, a program thinks of one beside the chat. */
const create = async (options = {}) =>
  ((await client.invoke(C.CREATE, workspaceId, { name: 'Named', permissionMode: 'allow-all', ...options })) as Session)
    .id;

async function ask(id: string, message: string): Promise<void> {
  // Counted before the message is sent, as the turn may complete before the call returns. With one
  // turn behind it, this waits for the second `complete`.
  const before = count(id, 'complete');
  await client.invoke(C.SEND_MESSAGE, id, message);
  await heard(id, 'complete', before + 1);
}

/** A session whose sub-agent ends after the turn that started it. */
async function afterBackgroundWork(then: ScriptedTurn): Promise<string> {
  const id = await create();
  report = then;
  // Must be set before the message is sent, because the sub-agent's command takes the path from
  // it.
  release = join(home.path, `release-${id}`);
  await ask(id, 'Start research');
  // The first turn is complete by now, so the sub-agent ends while its agent is at rest, and the
  // `turn_started` that follows is of a turn that nobody asked for.
  writeFileSync(release, '');
  await heard(id, 'turn_started');
  return id;
}

it('tells what a sub-agent says that its agent waits for', async () => {
  const id = await create();
  // The home exists already, so the sub-agent's loop ends at its first look. It has to, since the
  // turn waits for the sub-agent and nothing would release it.
  release = home.path;
  await ask(id, 'Ask a helper');
  expect(await lines(id)).toEqual(['user: Ask a helper', 'sub-agent: Found it', 'assistant: It runs.']);
});

it('does not blame a colleague who says nothing before there is a job', async () => {
  const { colleagues } = RPC_CHANNELS;
  const { id } = (await client.invoke(colleagues.CREATE, workspaceId, { name: 'Ada', role: 'Editor' })) as {
    id: string;
  };
  const { sessionId } = (await client.invoke(colleagues.START_CHAT, workspaceId, id)) as { sessionId: string };
  // No message is sent here: starting the chat is enough to bring about a turn.
  await heard(sessionId, 'complete');
  expect(count(sessionId, 'error')).toBe(0);
});

describe('an agent that goes on by itself', () => {
  it('is heard, after what its sub-agent said', async () => {
    const id = await afterBackgroundWork({ text: 'The report' });
    await heard(id, 'complete', 2);
    expect(await lines(id)).toEqual([
      'user: Start research',
      'assistant: It runs.',
      'sub-agent: Found it',
      'info: Continuing after background work',
      'assistant: The report',
    ]);
  });

  it('can be stopped', async () => {
    // This file would show that the turn's Write call still ran in spite of the stop.
    const path = join(home.path, 'too-late.txt');
    const tools = [{ name: 'Write', input: { file_path: path, content: '' } }];
    const id = await afterBackgroundWork({ text: 'word '.repeat(50), tools, stallAfter: 5 });
    expect((await read(id)).isProcessing).toBe(true);
    await client.invoke(C.CANCEL, id, false);
    await heard(id, 'complete', 2);
    expect((await lines(id)).at(-1)).toBe('info: Response interrupted');
    expect(existsSync(path)).toBe(false);
  });

  it('can ask a question', async () => {
    const id = await afterBackgroundWork({ tools: [{ name: 'mcp__session__AskUser', input: { question: 'Red?' } }] });
    await heard(id, 'question_request');
    await client.invoke(C.ANSWER_QUESTION, id, 'yes', false);
    await vi.waitFor(async () => expect((await lines(id)).at(-1)).toBe('assistant: Thanks.'));
  });
});

it('keeps a shell in the background when another model is chosen, and tells a new window of it', async () => {
  const id = await create();
  release = join(home.path, `release-${id}`);
  await ask(id, 'Start a server');
  await client.invoke(C.SET_MODEL, id, workspaceId, 'claude-sonnet-5');
  await ask(id, 'Hello');
  // The shared `events` heard of the shell during the turn. A list of its own shows what a window
  // is told that connects only afterwards, by the time its messages have been read.
  const told: SessionEvent[] = [];
  const window = await server.connect(workspaceId);
  window.on(C.EVENT, (event) => told.push(event as SessionEvent));
  await window.invoke(C.GET_MESSAGES, id);
  window.destroy();
  expect(told.filter(({ type }) => type === 'shell_backgrounded')).toMatchObject([{ sessionId: id }]);
  expect(model.requests.some(({ body }) => body.model === 'claude-sonnet-5')).toBe(true);
  // Written only after the turn with the other model, so the "-done" file proves that the shell
  // outlived the change.
  writeFileSync(release, '');
  await vi.waitFor(() => expect(existsSync(`${release}-done`)).toBe(true));
});

it('tells of a shell in the background that ends with its agent when the key is replaced', async () => {
  const { llmConnections } = RPC_CHANNELS;
  const id = await create();
  release = join(home.path, `release-${id}`);
  await ask(id, 'Start a server');
  const [{ slug, baseUrl }] = (await client.invoke(llmConnections.LIST)) as [{ slug: string; baseUrl: string }];
  // Slug and address are those the connection already has, so the key is what changes. `release`
  // is never written in this test, so the shell cannot come to its end by itself.
  await client.invoke(llmConnections.SETUP, { slug, baseUrl, updateOnly: true, credential: 'another-key' });
  await ask(id, 'Hello');
  expect((await lines(id)).slice(2)).toEqual(['user: Hello', 'info: Background work was cut off', 'assistant: Done.']);
});

it.each(['Start a server', 'Start a job'])(
  'ends what a stopped answer has started, and keeps what an earlier one left running: %s',
  async (request) => {
    const id = await create();
    const earlier = join(home.path, `release-${id}`);
    release = earlier;
    await ask(id, request);
    // The second command waits for a file that is never written, so only the stop can end it,
    // while the earlier one goes on waiting for its own.
    release = `${earlier}-not`;
    await client.invoke(C.SEND_MESSAGE, id, 'Start a server and tell');
    // Reading throws until the file exists, which makes `waitFor` try again. The line break after
    // the digit shows that the id has been written in full.
    await vi.waitFor(() => expect(readFileSync(`${release}-pid`, 'utf8')).toMatch(/\d\n/));
    const pid = Number(readFileSync(`${release}-pid`, 'utf8'));
    await client.invoke(C.CANCEL, id, false);
    // Signal 0 does nothing to the process but check that it exists; ESRCH means that it is gone.
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));
    await ask(id, 'Hello');
    writeFileSync(earlier, '');
    await vi.waitFor(() => expect(existsSync(`${earlier}-done`)).toBe(true));
  },
);

it('leaves an agent at rest that is stopped after one of its commands has ended, until the next one ends', async () => {
  const id = await create();
  const earlier = join(home.path, `release-${id}`);
  release = earlier;
  await ask(id, 'Start a server');
  // With a path of its own, the second command can be let go while the first still runs.
  release = `${earlier}-now`;
  await client.invoke(C.SEND_MESSAGE, id, 'Start a server and tell');
  await heard(id, 'shell_backgrounded', 2);
  writeFileSync(release, '');
  await heard(id, 'task_completed');
  await client.invoke(C.CANCEL, id, false);
  // Takes far longer than an agent that goes on by itself.
  await ask(await create(), 'Hello');
  expect(count(id, 'turn_started')).toBe(0);
  // The other command ends now, and the agent must go on by itself again: the stop was not to
  // silence it for good.
  writeFileSync(earlier, '');
  await heard(id, 'turn_started');
});

it.each(['between two turns', 'in the first moment of the next'])(
  'ends a sub-agent that is stopped %s, and leaves its agent at rest',
  async (when) => {
    const id = await create();
    report = { text: 'It was stopped.' };
    // Shell and sub-agent wait for the same file, which is written only at the end. Until then
    // neither can finish by itself, so the status "stopped" comes from the cancel.
    release = join(home.path, `release-${id}`);
    await ask(id, 'Start a server');
    await ask(id, 'Start research');
    // Not awaited, so that the cancel goes out right behind the message.
    if (when !== 'between two turns') void client.invoke(C.SEND_MESSAGE, id, 'Hello');
    await client.invoke(C.CANCEL, id, false);
    const ends = () =>
      events.flatMap((event) => (event.type === 'task_completed' && event.sessionId === id ? event.status : []));
    await vi.waitFor(() => expect(ends()).toContain('stopped'));
    // Takes far longer than an agent that goes on by itself.
    await ask(await create(), 'Hello');
    expect(count(id, 'turn_started')).toBe(0);
    writeFileSync(release, '');
  },
);

describe("the agent's own commands", () => {
  it('tell that the memory was cleared, and then answer what was asked behind that', async () => {
    const id = await create();
    await ask(id, 'Hello');
    await ask(id, '/clear And now?');
    const notice = expect.stringMatching(/^info: Memory cleared/);
    // The slice drops the question and answer of the first turn. The one message sent comes back
    // as two, with the notice between them.
    expect((await lines(id)).slice(2)).toEqual(['user: /clear', notice, 'user: And now?', 'assistant: Done.']);
  });

  it.each([
    ['/clear', 'Memory cleared'],
    ['/compact', 'Compacted'],
  ])('tell it also when they were stopped too late: %s', async (command, notice) => {
    const id = await create();
    await ask(id, 'Hello');
    await client.invoke(C.SEND_MESSAGE, id, command);
    await client.invoke(C.CANCEL, id, false);
    await heard(id, 'complete', 2);
    await ask(id, 'And now?');
    // This request shows what the agent still remembers. If "Hello" is gone from it, the chat must
    // have told so; if it is still there, the chat must not.
    const known = model.requests.findLast(({ body }) => JSON.stringify(body.messages).includes('And now?'))!;
    // Whether the stop came in time is up to the agent's program; the chat says what has become of its memory.
    const isTold = (await lines(id)).some((one) => one.startsWith(`info: ${notice}`));
    expect(isTold).toBe(!JSON.stringify(known.body.messages).includes('Hello'));
  });

  it("change the session's thinking level too", async () => {
    const id = await create();
    await ask(id, '/effort low');
    // `ask` waits only for `complete`, so the change is waited for separately before the session
    // is read.
    await heard(id, 'session_metadata_changed');
    expect((await read(id)).thinkingLevel).toBe('low');
  });

  it.each(['/model haiku', '/config model=haiku'])("change the session's model too: %s", async (command) => {
    const id = await create();
    await ask(id, command);
    await heard(id, 'session_model_changed');
    await ask(id, 'Hello');
    expect((await read(id)).model).toMatch(/^claude-haiku/);
  });
});

it('stops a message that came in the same read', async () => {
  const ids = await Promise.all([create(), create(), create()]);
  // Each cancel is sent without waiting for the answer to its message, and the three sessions do
  // so at once.
  await Promise.all(ids.flatMap((id) => [client.invoke(C.SEND_MESSAGE, id, 'Hi'), client.invoke(C.CANCEL, id, false)]));
  for (const id of ids) expect(await lines(id)).toContain('info: Response interrupted');
});

it('leaves an answer unread whose window was closed', async () => {
  const id = await create();
  const window = await server.connect(workspaceId);
  await window.invoke(C.COMMAND, id, { type: 'setActiveViewing', workspaceId });
  await ask(id, 'Hello');
  expect((await read(id)).hasUnread).toBeFalsy();
  window.destroy();
  // The server may not have noticed yet that the window is closed, and then the answer still
  // counts as seen. Each new try runs a whole turn until one stays unread.
  await vi.waitFor(async () => {
    await ask(id, 'Hello');
    expect((await read(id)).hasUnread).toBe(true);
  });
});

it.each([{ hidden: true }, { taskSlug: 'survey', taskNodeId: 'ask' }])(
  'ends a turn whose answer is handed on only after its sub-agent: %o',
  async (options) => {
    // Written beforehand, so the sub-agent's command ends at its first look, and a turn that waits
    // for it can end.
    release = join(home.path, 'released');
    writeFileSync(release, '');
    const id = await create(options);
    await ask(id, 'Start research');
    const call = (await read(id)).messages.find(({ role }) => role === 'tool');
    // The model asked for a sub-agent in the background, yet its words stand in the tool's result
    // and no `task_backgrounded` was heard: it ran within the turn.
    expect([call?.toolResult, count(id, 'task_backgrounded')]).toEqual([expect.stringContaining('Found it'), 0]);
    const earlier = model.requests.length;
    await ask(id, 'Start a server');
    expect(JSON.stringify(model.requests.slice(earlier))).toContain('You will not hear of the end');
  },
);

it('records an automation that a quit has cut off as a failure', async () => {
  const { automations } = RPC_CHANNELS;
  // "Tell a story" gets the reply that stalls, so the automation is still at work when the server
  // stops. "of a quit" singles out its request among those of the other tests.
  const matcher = { id: 'one', actions: [{ type: 'prompt', prompt: 'Tell a story of a quit' }] };
  await client.invoke(automations.CREATE, workspaceId, 'FlagChange', matcher);
  await client.invoke(C.COMMAND, await create(), { type: 'flag' });
  const isTold = () => model.requests.some(({ body }) => JSON.stringify(body.messages).includes('of a quit'));
  await expect.poll(isTold).toBe(true);
  client.destroy();
  await server.stop();
  // Started on the same home, where the history must have been kept. Both variables are set anew,
  // so `afterAll` ends this pair.
  server = await startTestServer(home);
  client = await server.connect(workspaceId);
  const history = await client.invoke(automations.GET_HISTORY, workspaceId, 'one');
  expect(history).toMatchObject([{ ok: false, error: 'Interrupted before it had finished.' }]);
});
