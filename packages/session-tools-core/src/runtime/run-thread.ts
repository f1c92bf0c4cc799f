import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

/** Runs a module in a thread of its own, gives its first message and ends it. Rejects when it fails before that. */
export async function runThread<Answer>(module: URL, workerData: unknown, signal?: AbortSignal): Promise<Answer> {
  const worker = new Worker(module, { workerData, execArgv: [] });
  try {
    const [answer] = await once(worker, 'message', { signal });
    return answer;
  } finally {
    // What a thread says after its answer must not end the host.
    await worker.on('error', () => {}).terminate();
  }
}
