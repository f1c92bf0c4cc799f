import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { Verdict } from './parse-worker.ts';

const TIME_LIMIT_MS = 60_000;

/**
 * In a thread of its own: Mermaid takes half a second to load, and the global window that it needs would mislead other
 * libraries. Rejects when the check itself fails.
 */
export async function parseMermaid(source: string): Promise<Verdict> {
  const worker = new Worker(new URL('./parse-worker.ts', import.meta.url), { workerData: source, execArgv: [] });
  try {
    const [verdict] = await once(worker, 'message', { signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    return verdict;
  } finally {
    // What a thread says after its verdict must not end the host.
    await worker.on('error', () => {}).terminate();
  }
}
