/*
 * Pushes numbered events from one server to 50 clients, each behind its own proxy, while
 * connections picked at random are cut. Each client's listener checks that the numbers rise by
 * one, or merely rise after a notice of loss. It stores a failure instead of throwing it, and sees
 * raises it at the end, when the timers have stopped, the clients are back and a last event has
 * gone out.
 */
import { RECONNECTED_CHANNEL } from '@velto/shared/protocol/channels';
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import { CuttingProxy } from '../lib/network/cutting-proxy.ts';

const CLIENTS = 50;
const EVENT_EVERY_MS = 5;
const CUT_EVERY_MS = 60;
/** More than the server keeps for an absent client, at the rate above. */
const LONG_ABSENCE_MS = 3_500;

interface ReplayResult {
  events: number;
  cuts: number;
  /** How often a client was told that events may be lost. */
  reportedLosses: number;
}

/** A minute of steady events to 50 clients whose connections are cut at random. */
export default async function run(): Promise<string[]> {
  // A client that was told of a loss warns of the gap as well.
  console.warn = () => {};
  const { events, cuts, reportedLosses } = await cutClientsWhilePushing(60_000);
  return [
    `${events} events to each of ${CLIENTS} clients, ${cuts} cut connections`,
    `each event arrived once and in order, but for ${reportedLosses} losses that the client was told of`,
  ];
}

/** Throws when a client misses an event without being told, or gets one twice or too late. */
export async function cutClientsWhilePushing(
  durationMs: number,
  longAbsenceMs = LONG_ABSENCE_MS,
): Promise<ReplayResult> {
  const server = new WsRpcServer({ requireAuth: false, maxClients: 0 });
  server.handle('test:ready', () => true);
  await server.listen();
  // Each client has had a call answered before the first push, so each can expect the count to
  // begin at 1.
  const clients = await Promise.all(Array.from({ length: CLIENTS }, () => startClient(server)));
  const result = { events: 0, cuts: 0, reportedLosses: 0 };
  const push = () => server.push('test:event', { to: 'all' }, ++result.events);
  const cutOne = () => {
    const { proxy } = clients[Math.floor(Math.random() * CLIENTS)]!;
    // One draw decides: 0.05 gives a long absence, 0.3 an unnoticed cut and 0.7 a plain one. At
    // one event every 5 ms, an absence of 3,500 ms misses about 700.
    const kind = Math.random();
    if (kind < 0.1) proxy.cutFor(longAbsenceMs);
    else if (kind < 0.5) proxy.cutUnnoticed();
    else proxy.cut();
    result.cuts += 1;
  };
  const timers = [setInterval(push, EVENT_EVERY_MS), setInterval(cutOne, CUT_EVERY_MS)];
  try {
    await sleep(durationMs);
    // No cut may fall into the recovery that follows. The finally block clears the timers again
    // for runs that fail earlier.
    for (const timer of timers) clearInterval(timer);
    await Promise.all(clients.map(({ client }) => untilConnected(client)));
    // A client told of a loss may still stand at an old number, say 400 of 700. This event lifts
    // it to the newest one, and shows a gap to a client that was not told.
    push();
    for (const witness of clients) await witness.sees(result.events);
    for (const witness of clients) result.reportedLosses += witness.losses();
    return result;
  } finally {
    for (const timer of timers) clearInterval(timer);
    for (const { client } of clients) client.destroy();
    await Promise.all(clients.map(({ proxy }) => proxy.close()));
    await server.close();
  }
}

async function startClient(server: WsRpcServer) {
  const proxy = new CuttingProxy(server.port);
  const client = new WsRpcClient(`ws://127.0.0.1:${await proxy.listen()}`, { maxReconnectDelay: 200 });
  let last = 0;
  let losses = 0;
  let mayMiss = false;
  let failure: Error | undefined;
  client.on(RECONNECTED_CHANNEL, (isStale) => {
    if (!isStale) return;
    // The notice excuses a single gap: the next event clears the flag again.
    mayMiss = true;
    losses += 1;
  });
  client.on('test:event', (value) => {
    const number = value as number;
    // After 41 only 42 is right. After a notice 45 is right as well, but a second 41 never is.
    const isRight = mayMiss ? number > last : number === last + 1;
    // Only the first failure is kept, while last moves on, so one gap is not taken for several.
    if (!isRight) failure ??= new Error(`Event ${number} after ${last}, ${mayMiss ? 'after' : 'without'} a notice`);
    last = number;
    mayMiss = false;
  });
  await client.invoke('test:ready');
  const sees = async (number: number) => {
    // Waits up to about ten seconds. A stored failure is thrown before the count is compared,
    // because it says where the order broke.
    for (let tries = 0; last < number && tries < 500; tries++) await sleep(20);
    if (failure) throw failure;
    if (last !== number) throw new Error(`A client got ${last} of ${number} events`);
  };
  return { client, proxy, sees, losses: () => losses };
}

async function untilConnected(client: WsRpcClient): Promise<void> {
  for (let tries = 0; tries < 500; tries++) {
    // The flag alone does not prove that the line carries anything, so a call must come back too.
    // A rejected call just means another try.
    if (client.isConnected && (await client.invoke('test:ready').catch(() => false))) return;
    await sleep(20);
  }
  throw new Error('A client did not come back');
}

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
