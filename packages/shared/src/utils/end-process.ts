import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';

const COMPILERS_END_MS = 50;

/**
 * Instead of `process.exit`, which waits for the threads that compile in the background. One of them may wait for
 * memory, which only the main thread can clear, and then the process never ends. So these threads get no more work, and
 * the main thread goes on for a moment, in which they finish.
 */
export async function endProcess(code?: number): Promise<never> {
  for (const compiler of ['maglev', 'turbofan']) setFlagsFromString(`--no-${compiler}`);
  await wait(COMPILERS_END_MS);
  return process.exit(code);
}
