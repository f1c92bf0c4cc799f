import { once } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { MessageChannel, receiveMessageOnPort, Worker, type MessagePort } from 'node:worker_threads';

/** A list or record is announced, and its members follow as parts of their own. */
type Part = { value: unknown } | { keys: string[]; isList: boolean };

const SLICE_MS = 10;

/**
 * As text, since the packaged server is one bundle and has no file that a thread could start from. Three levels down
 * lie a session's single messages and files.
 */
const THREAD = `
  const { parentPort, workerData: { chunks, port } } = process.getBuiltinModule('node:worker_threads');
  function send(value, level) {
    if (level === 3 || typeof value !== 'object' || value === null) return port.postMessage({ value });
    port.postMessage({ keys: Object.keys(value), isList: Array.isArray(value) });
    for (const member of Object.values(value)) send(member, level + 1);
  }
  send(JSON.parse(Buffer.concat(chunks).toString()), 0);
  parentPort.postMessage('sent');
`;

/** Parses large JSON in a thread and takes it over part by part, so that other clients are answered meanwhile. */
export async function parseJsonAside(chunks: Uint8Array<ArrayBuffer>[]): Promise<unknown> {
  const { port1: parts, port2: port } = new MessageChannel();
  const transferList = [port, ...chunks.map(({ buffer }) => buffer)];
  const thread = new Worker(THREAD, { eval: true, execArgv: [], workerData: { chunks, port }, transferList });
  try {
    await once(thread, 'message');
    return await assemble(parts);
  } finally {
    parts.close();
    await thread.terminate();
  }
}

function assemble(parts: MessagePort): Promise<unknown> {
  let sliceEnd = 0;
  async function take(): Promise<unknown> {
    if (performance.now() > sliceEnd) {
      await nextTurn();
      sliceEnd = performance.now() + SLICE_MS;
    }
    const part = receiveMessageOnPort(parts)!.message as Part;
    if ('value' in part) return part.value;
    const entries: [string, unknown][] = [];
    for (const key of part.keys) entries.push([key, await take()]);
    return part.isList ? entries.map(([, member]) => member) : Object.fromEntries(entries);
  }
  return take();
}
