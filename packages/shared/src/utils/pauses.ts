import { setImmediate, setTimeout } from 'node:timers/promises';

function pauseAfter(stretchMs: number, pause: () => Promise<unknown>): () => Promise<void> | undefined {
  let pauseAt = performance.now() + stretchMs;
  const run = async () => {
    await pause();
    pauseAt = performance.now() + stretchMs;
  };
  return () => (performance.now() > pauseAt ? run() : undefined);
}

/**
 * For work on thousands of files: done synchronously, in short stretches. Each trip through the thread pool costs more
 * than the call itself, and starting them all at once would hold up everybody else. Await what this returns at each
 * step.
 */
export const createPauses = () => pauseAfter(10, setImmediate);

/** The same for work that nobody waits for, which leaves most of the time to others and keeps no process alive. */
export const createRests = () => pauseAfter(5, () => setTimeout(20, undefined, { ref: false }));
