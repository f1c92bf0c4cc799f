import { setTimeout as sleep } from 'node:timers/promises';
import type { Message } from '@velto/core/index';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';

const IDLE_LIMIT_MS = 120_000;

interface KillResult {
  accepted: number;
  /** Messages that waited for their turn when the server died. */
  waiting: number;
}

/** Twenty sessions are at work whenever the server dies. */
export default async function run(): Promise<string[]> {
  const { accepted, waiting } = await killUnderLoad(50, 20);
  return [
    `50 kills: all ${accepted} accepted messages are there, in their order`,
    `${waiting} of them waited for their turn and got it after a restart; no session stayed busy`,
  ];
}

/** Throws when an accepted message is lost, or when a session does not come to rest after the last restart. */
export async function killUnderLoad(kills: number, count: number): Promise<KillResult> {
  const home = makeTestHome();
  const model = await startFakeAnthropic(() => ({ text: 'word '.repeat(30), pieceSize: 10, pace: 20 }));
  await seedConnection(home, model.url);
  const accepted = new Map<string, string[]>();
  const waiting = new Set<string>();
  let server = await startTestServer(home);
  try {
    await createSessions(server, count, accepted);
    for (let kill = 0; kill < kills; kill++) {
      await talkUntilKilled(server, accepted);
      server = await startTestServer(home);
      for (const text of await checkSessions(server, accepted)) waiting.add(text);
    }
    await untilIdle(server);
    const forgotten = await checkSessions(server, accepted);
    if (forgotten.length) throw new Error(`These still wait: ${forgotten.join(', ')}`);
    return { accepted: [...accepted.values()].flat().length, waiting: waiting.size };
  } finally {
    await server.stop();
    await model.close();
    home.dispose();
  }
}

async function createSessions(server: TestServer, count: number, accepted: Map<string, string[]>): Promise<void> {
  const client = await server.connect();
  const [workspace] = (await client.invoke(C.workspaces.GET)) as { id: string }[];
  for (let index = 0; index < count; index++) {
    const { id } = (await client.invoke(C.sessions.CREATE, workspace!.id, {})) as Session;
    accepted.set(id, []);
  }
  client.destroy();
}

/** Notes the messages that the server took, until it is gone. */
async function talkUntilKilled(server: TestServer, accepted: ReadonlyMap<string, string[]>): Promise<void> {
  const client = await server.connect();
  let isOver = false;
  const taken = Promise.withResolvers<void>();
  const talk = async (id: string, texts: string[]) => {
    for (let number = 0; !isOver; number++) {
      const text = `${server.pid}-${number}`;
      try {
        await client.invoke(C.sessions.SEND_MESSAGE, id, text);
        texts.push(text);
        taken.resolve();
      } catch {
        return;
      }
      await sleep(Math.random() * 1_500);
    }
  };
  const talks = [...accepted].map(([id, texts]) => talk(id, texts));
  await sleep(Math.random() * 6_000);
  // On a busy machine that can be before the very first one, and nothing could be lost.
  if ([...accepted.values()].every(({ length }) => length === 0)) await taken.promise;
  await server.kill();
  isOver = true;
  client.destroy();
  await Promise.all(talks);
}

/** Gives the messages that still wait. */
async function checkSessions(server: TestServer, accepted: ReadonlyMap<string, string[]>): Promise<string[]> {
  const client = await server.connect();
  const waiting: string[] = [];
  for (const [id, texts] of accepted) {
    const { messages } = (await client.invoke(C.sessions.GET_MESSAGES, id)) as Session;
    const asked = messages.filter(({ role }) => role === 'user');
    checkMessages(id, asked, texts);
    waiting.push(...asked.filter(({ isQueued }) => isQueued).map(({ content }) => `${id} ${content}`));
  }
  client.destroy();
  return waiting;
}

/** A message that was stored without its sender having heard of it is no fault. */
function checkMessages(id: string, asked: Message[], accepted: readonly string[]): void {
  // Windows show what waits below the rest; it takes its place in the conversation when its turn comes.
  const inOrder = [...asked.filter(({ isQueued }) => !isQueued), ...asked.filter(({ isQueued }) => isQueued)];
  const texts = inOrder.map(({ content }) => content);
  const places = accepted.map((text) => texts.indexOf(text));
  const missing = accepted.filter((_text, index) => places[index] === -1);
  if (missing.length) throw new Error(`Session ${id} lost ${missing.join(', ')}`);
  if (new Set(texts).size !== texts.length) throw new Error(`Session ${id} holds a message twice: ${texts.join(', ')}`);
  if (places.some((place, index) => index > 0 && place < places[index - 1]!)) {
    throw new Error(`Session ${id} holds its messages out of order: ${texts.join(', ')}`);
  }
}

async function untilIdle(server: TestServer): Promise<void> {
  const client: WsRpcClient = await server.connect();
  const end = Date.now() + IDLE_LIMIT_MS;
  for (;;) {
    const sessions = (await client.invoke(C.sessions.GET)) as Session[];
    const busy = sessions.filter(({ isProcessing }) => isProcessing);
    if (busy.length === 0) break;
    if (Date.now() > end) throw new Error(`${busy.length} sessions are still busy`);
    await sleep(200);
  }
  client.destroy();
}
