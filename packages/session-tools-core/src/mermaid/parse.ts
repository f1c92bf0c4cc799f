import { runThread } from '../runtime/run-thread.ts';
import type { Verdict } from './parse-worker.ts';

const TIME_LIMIT_MS = 60_000;

/**
 * In a thread of its own: Mermaid takes half a second to load, and the global window that it needs would mislead other
 * libraries. Rejects when the check itself fails.
 */
export const parseMermaid = (source: string): Promise<Verdict> =>
  runThread(new URL('./parse-worker.ts', import.meta.url), source, AbortSignal.timeout(TIME_LIMIT_MS));
