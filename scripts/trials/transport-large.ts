import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { createNodeClient } from '@velto/server-core/transport/node-client';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { makeTestHome } from '@velto/test-kit/test-home';
import { invokeChunked, prepareChunkedPayload } from '../../apps/desktop/src/main/host/chunked-rpc.ts';
import type { LargeBundle } from '../lib/programs/transfer-server.ts';

const SERVER = join(import.meta.dirname, '../lib/programs/transfer-server.ts');
const MEGABYTE = 1_000_000;

export interface LargeResult {
  seconds: number;
  /** Of another client, meanwhile. */
  slowestCallMs: number;
  /** What the server's memory grew by once all was over. */
  keptMegabytes: number;
}

/** Brings 100 MB to a server in checked chunks while another client goes on calling it. */
export default async function run(): Promise<string[]> {
  const { seconds, slowestCallMs, keptMegabytes } = await sendLargePayload(100);
  return [
    `100 MB arrived whole in ${seconds.toFixed(1)} s; slowest call of another client: ${slowestCallMs.toFixed(0)} ms`,
    `kept afterwards: ${keptMegabytes.toFixed(1)} MB of memory, no file`,
  ];
}

/** Throws when the payload does not arrive whole or leaves a file behind. */
export async function sendLargePayload(megabytes: number): Promise<LargeResult> {
  const home = makeTestHome();
  const env = { ...home.env, TMPDIR: home.path };
  const child = spawn(process.execPath, ['--expose-gc', SERVER], { env, stdio: ['pipe', 'pipe', 'inherit'] });
  const exited = once(child, 'exit');
  const clients: WsRpcClient[] = [];
  try {
    const [port] = (await once(child.stdout, 'data')) as [Buffer];
    const connect = () => {
      clients.push(createNodeClient(`ws://127.0.0.1:${Number(port)}`));
      return clients.at(-1)!;
    };
    const [sender, witness] = [connect(), connect()];
    // Once with little, so that what is loaded on first use does not count.
    await (
      await prepareSending(sender, 1)
    )();
    const send = await prepareSending(sender, megabytes);
    const before = (await witness.invoke('trial:memory')) as number;
    const start = performance.now();
    const sending = send();
    const slowestCallMs = await slowestCall(witness, sending);
    await sending;
    const seconds = (performance.now() - start) / 1000;
    const after = (await witness.invoke('trial:memory')) as number;
    const left = readdirSync(home.path).filter((name) => name.startsWith('velto-transfer-'));
    if (left.length > 0) throw new Error(`Left behind: ${left.join(', ')}`);
    return { seconds, slowestCallMs, keptMegabytes: (after - before) / MEGABYTE };
  } finally {
    for (const client of clients) client.destroy();
    child.kill();
    await exited;
    home.dispose();
  }
}

/** Prepares the payload first: what that costs this process would count as slowness of the server. */
async function prepareSending(client: WsRpcClient, megabytes: number): Promise<() => Promise<void>> {
  const bundle = makeBundle(megabytes);
  const prepared = await prepareChunkedPayload(bundle);
  const expected = {
    messages: bundle.messages.length,
    lastText: bundle.messages.at(-1)!.text,
    characters: bundle.files.reduce((sum, { data }) => sum + data.length, 0),
  };
  return async () => {
    const answer = await invokeChunked(client, 'trial:import', [null], 0, undefined, prepared);
    if (JSON.stringify(answer) !== JSON.stringify(expected)) throw new Error(`Arrived as ${JSON.stringify(answer)}`);
  };
}

/** Like an exported session: a tenth of it messages, the rest files. */
function makeBundle(megabytes: number): LargeBundle {
  const text = 'Some words of a longer answer. '.repeat(30);
  return {
    messages: Array.from({ length: megabytes * 100 }, (_, id) => ({ id, text: `${text}${id}` })),
    files: Array.from({ length: megabytes }, (_, index) => ({
      name: `file-${index}`,
      data: String(index % 10).repeat(0.9 * MEGABYTE),
    })),
  };
}

async function slowestCall(client: WsRpcClient, until: Promise<unknown>): Promise<number> {
  let isOver = false;
  const end = () => (isOver = true);
  until.then(end, end);
  let slowest = 0;
  while (!isOver) {
    const start = performance.now();
    await client.invoke('trial:ping');
    slowest = Math.max(slowest, performance.now() - start);
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
  return slowest;
}
