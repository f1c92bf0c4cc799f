/*
 * Drives a server process from outside, as windows would: requests go in through RPC clients, and
 * the events that come back are collected and waited for. A fake model server stands behind it,
 * and `answer` picks each reply by the wording of the last user message, so a test steers the
 * model by what it types. Home, model, server and window are shared by the tests, while each test
 * makes its own session and filters by its id. The last test kills the server and puts a new
 * server and window in place of the old ones.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Message } from '@velto/core/index';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent, SessionEventOf, SessionEventType } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { WsRpcClient } from '../transport/ws-rpc-client.ts';

/** One window: what it asks, and every event it hears. */
class Window {
  readonly client: WsRpcClient;
  /**
   * Grows and is not trimmed, so its length at one moment can serve later as the mark from which
   * `heard` searches.
   */
  readonly events: SessionEvent[] = [];
  #wake: (() => void)[] = [];

  constructor(client: WsRpcClient) {
    this.client = client;
    client.on(C.sessions.EVENT, (event) => {
      this.events.push(event as SessionEvent);
      // `splice(0)` empties the list before the calls, so each waiter is woken once. One that does
      // not find its event registers again.
      for (const wake of this.#wake.splice(0)) wake();
    });
  }

  /**
   * `T` is the caller's claim about the reply; nothing checks it here.
   */
  invoke<T>(channel: string, ...args: unknown[]): Promise<T> {
    return this.client.invoke(channel, ...args) as Promise<T>;
  }

  /** Resolves with the next event of the type, counted from `after`. */
  async heard<Type extends SessionEventType>(type: Type, sessionId: string, after = 0): Promise<SessionEventOf<Type>> {
    // Has no time limit of its own: an event that fails to come ends in the timeout of the test.
    for (;;) {
      const found = this.events.slice(after).find((event) => event.type === type && event.sessionId === sessionId);
      if (found) return found as SessionEventOf<Type>;
      await new Promise<void>((resolve) => this.#wake.push(resolve));
    }
  }

  async ask(sessionId: string, message: string): Promise<void> {
    // Taken before sending, because the events of a quick turn can arrive ahead of the reply to
    // the request. It also keeps the `complete` of an earlier turn from counting.
    const after = this.events.length;
    await this.invoke(C.sessions.SEND_MESSAGE, sessionId, message);
    await this.heard('complete', sessionId, after);
  }

  async messages(sessionId: string): Promise<Message[]> {
    // Asks the server for its own record, which may differ from what the events told.
    return (await this.invoke<Session>(C.sessions.GET_MESSAGES, sessionId)).messages;
  }
}

/**
 * Leaves out tool calls, questions and notes, and gives lines such as "user: Hello".
 */
const texts = (messages: Message[]) =>
  messages
    .filter(({ role }) => role === 'user' || role === 'assistant')
    .map(({ role, content }) => `${role}: ${content}`);

let home: TestHome;
let model: FakeModelServer;
let server: TestServer;
let window: Window;
let workspaceId: string;

/** The agent closes its requests with notes of its own, in the role of the system. What was cut off is told again. */
const lastMessage = (request: RecordedRequest) =>
  JSON.stringify((request.body.messages as { role: string }[]).findLast(({ role }) => role === 'user')).replace(
    /<earlier_message>.*<\/earlier_message>/,
    '',
  );

/** Answers by what was asked last: "write <path>" calls the tool, "slowly" streams for a while. */
function answer(request: RecordedRequest): ScriptedTurn {
  // Titles are asked of the same model; only the conversation's own requests carry tools.
  if (!(request.body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
  // This is JSON text, not the plain message, so quotes and line breaks appear in it as escapes.
  const last = lastMessage(request);
  // The path ends at the closing quote or at the backslash of an escape: `write /tmp/a.txt"` gives
  // `/tmp/a.txt`. A path with a space does not match.
  const path = /write (\S+?)["\\]/.exec(last)?.[1];
  // It comes in one message with the result of the question's own call.
  if (last.includes('answered your question')) return { text: 'Done.' };
  // Has to come before the replies that call tools. A result that contains "question", say, would
  // otherwise start another call in place of ending the turn.
  if (last.includes('tool_result')) return { text: 'Finished.' };
  if (path) return { tools: [{ name: 'Write', input: { file_path: path, content: 'new' } }] };
  if (last.includes('question')) {
    return {
      tools: [{ name: 'mcp__session__AskUser', input: { question: 'Red or blue?', options: ['red', 'blue'] } }],
    };
  }
  if (last.includes('use your tools')) {
    // The script takes its last argument as the file to write, and puts an empty list there.
    const script = `require('fs').writeFileSync(process.argv.at(-1), '[]')`;
    const transform = { language: 'node', script, inputFiles: [], outputFile: 'rows.json' };
    return {
      tools: [
        { name: 'mcp__session__call_llm', input: { prompt: 'Name this' } },
        { name: 'mcp__session__transform_data', input: transform },
      ],
    };
  }
  // "word " has 5 characters, so 400 of them go out in 400 pieces, which leaves time to cancel or
  // kill in between.
  if (last.includes('slowly')) return { text: 'word '.repeat(400), pieceSize: 5, pace: 20 };
  return { text: 'Done.' };
}

/**
 * The first connection serves to learn the workspace's id, which the second then names. It also
 * sets the shared `workspaceId` that `newSession` needs.
 */
async function openWindow(): Promise<Window> {
  const first = new Window(await server.connect());
  workspaceId = (await first.invoke<{ id: string }[]>(C.workspaces.GET))[0]!.id;
  first.client.destroy();
  return new Window(await server.connect(workspaceId));
}

/** Without a name, a program thinks of one beside the chat. */
const newSession = (options = {}) =>
  window.invoke<Session>(C.sessions.CREATE, workspaceId, { name: 'Named', ...options });

// Each step needs the one before: the connection is seeded with the model's address, and the
// server starts on a home that already has it.
beforeAll(async () => {
  home = makeTestHome();
  model = await startFakeAnthropic(answer);
  await seedConnection(home, model.url);
  server = await startTestServer(home);
  window = await openWindow();
});

// The optional calls let this run after a set-up that failed halfway. The home goes last, when the
// server no longer uses it.
afterAll(async () => {
  window?.client.destroy();
  await server?.stop();
  await model?.close();
  home?.dispose();
});

describe('from a typed message to an answer', () => {
  it('streams the answer to every window, in order', async () => {
    // Connected before the session is made, so that it hears `session_created` as well.
    const second = new Window(await server.connect(workspaceId));
    // The undefined name replaces 'Named', which is what lets a title be generated.
    const { id } = await newSession({ name: undefined });
    await window.ask(id, 'Hello');
    // Each window has its own connection, so the first having heard the end says nothing about the
    // second.
    await second.heard('complete', id);
    second.client.destroy();
    const types = window.events.filter(({ sessionId }) => sessionId === id).map(({ type }) => type);
    expect(types.indexOf('user_message')).toBeLessThan(types.indexOf('text_delta'));
    expect(types.indexOf('text_delta')).toBeLessThan(types.indexOf('text_complete'));
    expect(types.indexOf('text_complete')).toBeLessThan(types.indexOf('complete'));
    // The title is made beside the chat and can arrive at any point, so it is left out of the
    // comparison.
    const conversation = (from: Window) =>
      from.events.filter(({ type, sessionId }) => sessionId === id && type !== 'title_generated');
    // Compares whole events, not just their types. The window that made the session is expected to
    // hear everything but its creation.
    expect(conversation(second)).toEqual([{ type: 'session_created', sessionId: id }, ...conversation(window)]);
    expect(texts(await window.messages(id))).toEqual(['user: Hello', 'assistant: Done.']);
    expect((await window.heard('title_generated', id)).title).toBe('A title');
  });

  it('asks before a file changes, and leaves it untouched when refused', async () => {
    const { id } = await newSession({ permissionMode: 'ask' });
    const path = (name: string) => join(home.path, name);
    const answerRequest = async (name: string, allowed: boolean, always: boolean) => {
      const after = window.events.length;
      await window.invoke(C.sessions.SEND_MESSAGE, id, `write ${path(name)}`);
      const { request } = await window.heard('permission_request', id, after);
      expect(request.toolName).toBe('Write');
      // The request is still open here, so the tool must not have run yet.
      expect(existsSync(path(name))).toBe(false);
      await window.invoke(C.sessions.RESPOND_TO_PERMISSION, id, request.requestId, allowed, always);
      await window.heard('complete', id, after);
      return existsSync(path(name));
    };
    expect(await answerRequest('denied.txt', false, false)).toBe(false);
    expect(await answerRequest('allowed.txt', true, false)).toBe(true);
    const tools = (await window.messages(id)).filter(({ role }) => role === 'tool');
    // A refused call stays in the history, marked as an error.
    expect(tools.map(({ toolStatus }) => toolStatus)).toEqual(['error', 'completed']);
  });

  it('lets the agent ask a second model and transform data', async () => {
    const { id } = await newSession({ permissionMode: 'ask' });
    await window.ask(id, 'use your tools');
    const tools = (await window.messages(id)).filter(({ role }) => role === 'tool');
    // The second model's request carries no tools, so `answer` takes it for a title request and
    // replies 'A title'.
    expect(tools.map(({ toolResult }) => toolResult)).toEqual([
      expect.stringContaining('A title'),
      expect.stringMatching(/Output written to: .*rows\.json.*source: env/s),
    ]);
  });

  it('changes files unasked in Execute mode and never in Explore mode', async () => {
    const { id } = await newSession({ permissionMode: 'safe' });
    const path = join(home.path, 'explored.txt');
    await window.ask(id, `write ${path}`);
    expect(existsSync(path)).toBe(false);
    await window.invoke(C.sessions.COMMAND, id, { type: 'setPermissionMode', mode: 'allow-all' });
    await window.ask(id, `write ${path}`);
    expect(existsSync(path)).toBe(true);
    // Covers both turns: in Explore mode the write is refused without a question, too.
    expect(window.events.some(({ type, sessionId }) => type === 'permission_request' && sessionId === id)).toBe(false);
  });

  it('stops in mid-answer, keeps what was said, and answers the next message whole', async () => {
    const { id } = await newSession();
    await window.invoke(C.sessions.SEND_MESSAGE, id, 'answer slowly');
    // Cancelling before any text came would leave no partial answer to check.
    await window.heard('text_delta', id);
    await window.invoke(C.sessions.CANCEL, id, false);
    // The stopped turn may end before the next message arrives, or after.
    await window.ask(id, 'Hello again');
    // With fewer than four texts, the `complete` that `ask` heard was that of the stopped turn,
    // and the new answer is still to come.
    if (texts(await window.messages(id)).length < 4) await window.heard('complete', id, window.events.length);
    const said = texts(await window.messages(id));
    expect(said[0]).toBe('user: answer slowly');
    expect(said[1]).toMatch(/^assistant: word /);
    expect(said.slice(2)).toEqual(['user: Hello again', 'assistant: Done.']);
  });

  it('hands a question to the user and goes on with the answer', async () => {
    const { id } = await newSession();
    await window.invoke(C.sessions.SEND_MESSAGE, id, 'ask me a question');
    const { message } = await window.heard('question_request', id);
    expect(message).toMatchObject({
      role: 'question-request',
      questionOptions: ['red', 'blue'],
      questionStatus: 'pending',
    });
    // Faster than the agent winds down: the new turn has to wait for the old one and live on.
    await window.invoke(C.sessions.ANSWER_QUESTION, id, 'blue', false);
    // The turn that asked the question consists of a tool call without text, so the first finished
    // text belongs to the turn after the answer.
    const said = await window.heard('text_complete', id);
    expect(said.text).toBe('Done.');
    // Searching from the text onwards passes over the `complete` of the turn that asked.
    await window.heard('complete', id, window.events.indexOf(said));
    const messages = await window.messages(id);
    expect(texts(messages).at(-2)).toBe('user: The user answered your question with: blue');
    expect(messages.find(({ role }) => role === 'question-request')?.questionAnswer).toBe('blue');
  });

  it('goes on after the server was killed in mid-answer', async () => {
    const { id } = await newSession();
    await window.ask(id, 'Hello');
    await window.invoke(C.sessions.SEND_MESSAGE, id, 'answer slowly');
    // Sent while the first answer still streams, so it has to wait, and the kill hits one running
    // turn and one waiting message.
    await window.invoke(C.sessions.SEND_MESSAGE, id, 'and then this');
    await window.heard('text_delta', id);
    await server.kill();
    window.client.destroy();
    server = await startTestServer(home);
    window = await openWindow();
    const listed = await window.invoke<Session[]>(C.sessions.GET);
    expect(listed.find((session) => session.id === id)?.isProcessing).toBe(false);
    const said = texts(await window.messages(id));
    // Unlike after a cancel, no part of the cut-off answer is expected to remain.
    expect(said).toEqual(['user: Hello', 'assistant: Done.', 'user: answer slowly', 'user: and then this']);
    // This window was opened after the restart, so the `complete` can only be that of the message
    // that had waited.
    await window.heard('complete', id);
    const messages = await window.messages(id);
    expect(texts(messages).at(-1)).toBe('assistant: Done.');
    // Counted from the end: the answer, the message it replies to, then the note on the cut-off
    // reply.
    expect(messages.at(-3)?.content).toBe('Response interrupted');
  });
});
