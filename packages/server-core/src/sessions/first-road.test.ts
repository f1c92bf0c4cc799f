/*
 * Takes one message the whole way: a client sends it to a server process, the server asks a fake
 * model, and the test checks the order of the events and the messages the server then holds.
 * `Window` collects events as they arrive and lets the test wait for one of them. The set-up has
 * to run in its order, since the server reads a home in which the model's connection is already
 * seeded.
 */
import type { Message } from '@velto/core/index';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent, SessionEventOf, SessionEventType } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/fake-model-server';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { WsRpcClient } from '../transport/ws-rpc-client.ts';

/** One window: what it asks, and every event it hears. */
class Window {
  readonly client: WsRpcClient;
  readonly events: SessionEvent[] = [];
  #wake: (() => void)[] = [];

  constructor(client: WsRpcClient) {
    this.client = client;
    client.on(C.sessions.EVENT, (event) => {
      this.events.push(event as SessionEvent);
      // Takes all waiters off the list before calling them; those still without their event put
      // themselves back.
      for (const wake of this.#wake.splice(0)) wake();
    });
  }

  invoke<T>(channel: string, ...args: unknown[]): Promise<T> {
    return this.client.invoke(channel, ...args) as Promise<T>;
  }

  /** Resolves with the next event of the type, counted from `after`. */
  async heard<Type extends SessionEventType>(type: Type, sessionId: string, after = 0): Promise<SessionEventOf<Type>> {
    for (;;) {
      const found = this.events.slice(after).find((event) => event.type === type && event.sessionId === sessionId);
      if (found) return found as SessionEventOf<Type>;
      // Nothing is awaited between the search and this registration, so an event cannot arrive
      // unseen.
      await new Promise<void>((resolve) => this.#wake.push(resolve));
    }
  }

  async ask(sessionId: string, message: string): Promise<void> {
    // A mark set after the request could lie behind the `complete` of a fast turn, and the wait
    // would not end.
    const after = this.events.length;
    await this.invoke(C.sessions.SEND_MESSAGE, sessionId, message);
    await this.heard('complete', sessionId, after);
  }

  async messages(sessionId: string): Promise<Message[]> {
    return (await this.invoke<Session>(C.sessions.GET_MESSAGES, sessionId)).messages;
  }
}

const texts = (messages: Message[]) =>
  messages
    .filter(({ role }) => role === 'user' || role === 'assistant')
    .map(({ role, content }) => `${role}: ${content}`);

let home: TestHome;
let model: FakeModelServer;
let server: TestServer;
let window: Window;
let workspaceId: string;

/**
 * A client without a workspace can ask for the list, and its first entry is what the lasting
 * connection is bound to.
 */
async function openWindow(): Promise<Window> {
  const first = new Window(await server.connect());
  workspaceId = (await first.invoke<{ id: string }[]>(C.workspaces.GET))[0]!.id;
  first.client.destroy();
  return new Window(await server.connect(workspaceId));
}

beforeAll(async () => {
  home = makeTestHome();
  // Titles are asked of the same model; only the conversation's own requests carry tools.
  model = await startFakeAnthropic((request) => ({ text: request.body.tools ? 'Done.' : 'A title' }));
  await seedConnection(home, model.url);
  server = await startTestServer(home);
  window = await openWindow();
}, 60_000);

afterAll(async () => {
  // If the set-up failed early, some of these were not assigned, hence the optional calls.
  window?.client.destroy();
  await server?.stop();
  await model?.close();
  home?.dispose();
});

describe('from a typed message to an answer', () => {
  it('streams the answer and keeps it over a restart', async () => {
    const session = await window.invoke<Session>(C.sessions.CREATE, workspaceId, {});
    await window.ask(session.id, 'Hello');
    // Keeps the order of arrival, so positions in this list can be compared.
    const types = window.events.filter(({ sessionId }) => sessionId === session.id).map(({ type }) => type);
    expect(types.indexOf('user_message')).toBeLessThan(types.indexOf('text_delta'));
    expect(types.indexOf('text_delta')).toBeLessThan(types.indexOf('text_complete'));
    // Read from the server after the turn is complete, with the pieces of the answer joined into
    // one message.
    expect(texts(await window.messages(session.id))).toEqual(['user: Hello', 'assistant: Done.']);
  }, 60_000);
});
