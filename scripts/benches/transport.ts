/*
 * Measures the throughput of the RPC layer against a bare WebSocket carrying the same payload.
 * Both servers and both clients live in this one process, so they share its event loop. Three
 * loads are compared: calls one after another, calls in parallel lanes, and pushed events in
 * batches. The two sides take turns, and the best round of each goes into the report.
 */
import { createNodeClient } from '@velto/server-core/transport/node-client';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import { WebSocket, WebSocketServer } from 'ws';

const CALLS = 20_000;
/**
 * Each lane makes 20,000 / 32 = 625 calls.
 */
const IN_FLIGHT = 32;
const EVENTS = 40_000;
/**
 * EVENTS should stay a multiple of this, now 80 batches; otherwise the last batch would push more
 * events than the rate is worked out for.
 */
const EVENT_BATCH = 500;
const ROUNDS = 5;

const PAYLOAD = { sessionId: '261226-quiet-river', delta: 'A few words of an answer, ', turnId: 'turn-12', seen: true };

/** What the RPC adds to a bare WebSocket that carries the same texts. */
export default async function run(): Promise<string[]> {
  const server = new WsRpcServer({ requireAuth: false });
  server.handle('bench:echo', (_context, value) => value);
  await server.listen();
  const client = createNodeClient(`ws://127.0.0.1:${server.port}`);
  const bare = await openBareLine();
  try {
    // One call before the measuring makes sure that the connection stands.
    await client.invoke('bench:echo');
    // An object and not a number, so that inBatches sees the count grow while it waits.
    const events = { count: 0 };
    client.on('bench:event', () => events.count++);
    const pushAll = () => inBatches(events, () => server.push('bench:event', { to: 'all' }, PAYLOAD));
    return [
      await compare('round trips, one after another', CALLS / 4, {
        ours: () => inLanes(1, CALLS / 4, () => client.invoke('bench:echo', PAYLOAD)),
        plain: () => inLanes(1, CALLS / 4, bare.roundTrip),
      }),
      await compare(`round trips, ${IN_FLIGHT} at a time`, CALLS, {
        ours: () => inLanes(IN_FLIGHT, CALLS, () => client.invoke('bench:echo', PAYLOAD)),
        plain: () => inLanes(IN_FLIGHT, CALLS, bare.roundTrip),
      }),
      await compare('pushed events', EVENTS, { ours: pushAll, plain: () => inBatches(bare.received, bare.push) }),
    ];
  } finally {
    client.destroy();
    await bare.close();
    await server.close();
  }
}

/** A bare server and client: both turn records into text and back, and do nothing else. */
async function openBareLine() {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await new Promise((resolve) => server.once('listening', resolve));
  // The promise is made before the client connects, so the event can't be missed.
  const accepted = new Promise<WebSocket>((resolve) => server.once('connection', resolve));
  const client = new WebSocket(`ws://127.0.0.1:${(server.address() as { port: number }).port}`, {
    perMessageDeflate: false,
  });
  const peer = await accepted;
  // Parsing and writing the text again is the work that a server can't avoid when it answers with
  // records.
  peer.on('message', (data) => peer.send(JSON.stringify(JSON.parse(String(data)))));
  const received = { count: 0 };
  // The oldest waiting call gets the next answer. That holds without comparing ids because one
  // socket keeps the order and the peer answers each message at once.
  const waiting: (() => void)[] = [];
  client.on('message', (data) => {
    const { type } = JSON.parse(String(data)) as { type: string };
    if (type === 'event') received.count++;
    else waiting.shift()?.();
  });
  // The client may have opened while the server's side was awaited. Its "open" event would then be
  // over, and waiting for it would never end.
  await new Promise((resolve) => (client.readyState === WebSocket.OPEN ? resolve(null) : client.once('open', resolve)));
  const id = crypto.randomUUID();
  const event = { id, seq: 1000, type: 'event', channel: 'bench:event', args: [PAYLOAD], serverId: 'local' };
  return {
    received,
    // The record is turned into text anew for each event, so that this cost is part of the
    // baseline.
    push: () => peer.send(JSON.stringify(event)),
    roundTrip: () =>
      new Promise<void>((resolve) => {
        waiting.push(resolve);
        client.send(JSON.stringify({ id, type: 'request', channel: 'bench:echo', args: [PAYLOAD] }));
      }),
    async close() {
      // The server's close calls back only when its connections are gone, so the client has to go
      // first.
      client.terminate();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/**
 * Each lane sends its next call when the former is answered, so at most that many calls are under
 * way. A count that doesn't divide evenly is rounded up in every lane.
 */
async function inLanes(lanes: number, calls: number, call: () => Promise<unknown>): Promise<void> {
  const lane = async () => {
    for (let done = 0; done < calls / lanes; done++) await call();
  };
  await Promise.all(Array.from({ length: lanes }, lane));
}

async function inBatches(received: { count: number }, push: () => void): Promise<void> {
  for (let sent = 0; sent < EVENTS; sent += EVENT_BATCH) {
    // The count goes on from round to round, so the target is set from where it stands now.
    const target = received.count + EVENT_BATCH;
    for (let index = 0; index < EVENT_BATCH; index++) push();
    // setImmediate lets the event loop read the sockets between two looks; a loop over resolved
    // promises alone would keep it from them, and the count would stand still. Waiting here also
    // limits the backlog to one batch.
    while (received.count < target) await new Promise(setImmediate);
  }
}

type Work = () => Promise<unknown>;

async function compare(name: string, count: number, { ours, plain }: { ours: Work; plain: Work }): Promise<string> {
  const rounds: { ours: number; plain: number }[] = [];
  // The first round warms up; taking turns keeps the machine's moods out of the ratio.
  for (let round = 0; round <= ROUNDS; round++) rounds.push({ plain: await time(plain), ours: await time(ours) });
  // The two minima may come from different rounds.
  const [best, bestPlain] = (['ours', 'plain'] as const).map((key) =>
    Math.min(...rounds.slice(1).map((round) => round[key])),
  ) as [number, number];
  // 20,000 calls in 500 ms make "40,000 a second".
  const rate = (ms: number) => `${Math.round(count / (ms / 1000)).toLocaleString('en')} a second`;
  return `${name}: ${rate(best)}, ${(best / bestPlain).toFixed(2)} times the cost of a bare socket (${rate(bestPlain)})`;
}

async function time(work: Work): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
