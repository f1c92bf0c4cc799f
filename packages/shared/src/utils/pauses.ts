import { setImmediate } from 'node:timers/promises';

/** Other work gets its turn after this long. */
const STRETCH_MS = 10;

/**
 * For work on thousands of files: done synchronously, in short stretches. Each trip through the thread pool costs more
 * than the call itself, and starting them all at once would hold up everybody else. Await what this returns at each
 * step.
 */
export function createPauses(): () => Promise<void> | undefined {
  let pauseAt = performance.now() + STRETCH_MS;
  const pause = async () => {
    await setImmediate();
    pauseAt = performance.now() + STRETCH_MS;
  };
  return () => (performance.now() > pauseAt ? pause() : undefined);
}
