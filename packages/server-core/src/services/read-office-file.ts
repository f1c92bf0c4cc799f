import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

/** In a thread of its own: a large sheet takes many seconds, in which no chat would go on. */
export async function readOfficeFile(path: string): Promise<string> {
  const worker = new Worker(new URL('./office-worker.ts', import.meta.url), { workerData: path, execArgv: [] });
  try {
    const [text] = await once(worker, 'message');
    return text;
  } finally {
    await worker.on('error', () => {}).terminate();
  }
}
