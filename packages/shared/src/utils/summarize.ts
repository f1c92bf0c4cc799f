import { debug } from './debug.ts';

/** Summaries read the credentials anew each time, so nothing is kept that could go stale. */
export function resetSummarizationClient(): void {
  debug('[summarize] resetSummarizationClient called (no-op)');
}
