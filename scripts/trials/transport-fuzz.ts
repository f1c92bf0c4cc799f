/*
 * Starts a WebSocket RPC server in this process and sends it generated messages over many short
 * connections, sixteen at a time, while one ordinary client keeps calling it. The count of
 * messages left is shared by the lanes and also tells that client when to stop. Afterwards the
 * connected clients, the unhandled errors and the timers are checked in this order, the timers
 * last because the server and the client must be closed before their timers can be gone.
 */
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import { WebSocket } from 'ws';
import { hostileMessages, seededRandom, type Random } from '../lib/network/hostile-messages.ts';

const TOKEN = 'right';
const MESSAGES_PER_CONNECTION = 12;
const LANES = 16;

interface FuzzResult {
  connections: number;
  /** The longest that a well-behaved client waited for an answer meanwhile. */
  slowestAnswerMs: number;
}

/** Sends 20,000 random and damaged messages; nobody but their senders may notice. */
export default async function run(): Promise<string[]> {
  const seed = Date.now() % 1_000_000;
  const { connections, slowestAnswerMs } = await fuzzServer(20_000, seed);
  return [
    `20000 messages over ${connections} connections (seed ${seed}), server whole, nothing left behind`,
    `slowest answer to another client meanwhile: ${slowestAnswerMs.toFixed(0)} ms`,
  ];
}

/** Throws when the server ends, an error goes unhandled, or a client or a timer stays. */
export async function fuzzServer(messages: number, seed: number): Promise<FuzzResult> {
  const unhandled: unknown[] = [];
  const note = (error: unknown) => unhandled.push(error);
  // The server shares this process, so its stray errors arrive here. With these listeners Node
  // does not exit on the first one, and all of them are collected.
  process.on('unhandledRejection', note).on('uncaughtException', note);
  const timersBefore = countTimers();
  const server = await startServer();
  const witness = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { token: TOKEN });
  let result: FuzzResult;
  try {
    result = await attackInLanes(server.port, messages, seededRandom(seed), witness);
    // The one client that may remain is the witness, so it must not be destroyed before this
    // check.
    await until(() => server.getConnectedClientCount() === 1, 'Clients stayed behind');
  } finally {
    witness.destroy();
    await server.close();
    process.off('unhandledRejection', note).off('uncaughtException', note);
  }
  if (unhandled.length > 0) throw new AggregateError(unhandled, 'Errors that nobody handled');
  // Fewer timers than before are fine too, as one that ran at the start may have ended meanwhile.
  await until(() => countTimers() <= timersBefore, 'Timers stayed behind');
  return result;
}

async function attackInLanes(port: number, messages: number, random: Random, witness: WsRpcClient) {
  let left = messages;
  let connections = 0;
  const lane = async () => {
    while (left > 0) {
      const count = Math.min(left, MESSAGES_PER_CONNECTION);
      // Taken before the await, so no two lanes get the same messages. Of 20,000, 1,666
      // connections take twelve and a last one takes eight.
      left -= count;
      connections += 1;
      await attack(port, count, random);
    }
  };
  // Watching ends once the last batch is taken, which can be shortly before that batch is sent.
  const watching = watch(witness, () => left > 0);
  await Promise.all(Array.from({ length: LANES }, lane));
  return { connections, slowestAnswerMs: await watching };
}

async function startServer(): Promise<WsRpcServer> {
  const server = new WsRpcServer({ validateToken: async (token) => token === TOKEN, maxClients: 0 });
  server.handle('test:echo', (_context, ...args: unknown[]) => args);
  server.handle('test:fail', () => Promise.reject(new Error('no')));
  server.handle('test:switch', ({ clientId }, id: string) => server.updateClientWorkspace(clientId, id));
  await server.listen();
  return server;
}

/** One connection: half of them introduce themselves properly first. */
async function attack(port: number, count: number, random: Random): Promise<void> {
  const ws = new WebSocket(`ws://127.0.0.1:${port}`);
  const closed = new Promise((resolve) => ws.on('close', resolve));
  // A socket error without a listener would be thrown and counted among the unhandled errors.
  ws.on('error', () => {});
  const opened = new Promise((resolve) => ws.on('open', resolve));
  // A connection that fails never opens but still closes, so waiting for the opening alone could
  // hang. The same holds for the handshake below.
  await Promise.race([opened, closed]);
  if (random() < 0.5) {
    const answered = new Promise((resolve) => ws.once('message', resolve));
    ws.send(JSON.stringify({ id: 'h', type: 'handshake', protocolVersion: '1.0', token: TOKEN, workspaceId: 'w' }));
    await Promise.race([answered, closed]);
  }
  for (const message of hostileMessages(count, random)) {
    // The server may hang up on a bad message; the rest of the batch is then dropped, though it
    // still counts as sent.
    if (ws.readyState !== WebSocket.OPEN) break;
    ws.send(message);
    // Gives the server and the other lanes, which share this event loop, a turn between two
    // messages.
    await new Promise(setImmediate);
  }
  // Half of them leave with a closing handshake, the others just drop the socket.
  if (random() < 0.5) ws.close();
  else ws.terminate();
  await closed;
}

async function watch(client: WsRpcClient, isRunning: () => boolean): Promise<number> {
  let slowest = 0;
  while (isRunning()) {
    const start = performance.now();
    const answer = await client.invoke('test:echo', start);
    // The echo handler returns its arguments as an array, so the start time must come back as the
    // first element.
    if ((answer as unknown[])[0] !== start) throw new Error('The witness got a wrong answer');
    slowest = Math.max(slowest, performance.now() - start);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  return slowest;
}

/**
 * Node lists only what keeps the event loop alive, so timers that were unref'd are not counted.
 */
const countTimers = () => process.getActiveResourcesInfo().filter((name) => name === 'Timeout').length;

async function until(condition: () => boolean, failure: string): Promise<void> {
  for (let tries = 0; !condition(); tries++) {
    // A hundred waits of 20 ms make about two seconds before it gives up.
    if (tries === 100) throw new Error(failure);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}
