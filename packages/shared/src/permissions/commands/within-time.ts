import { createContext, Script } from 'node:vm';

/** What one question about a command line may cost, whatever the line and the users' patterns hold. */
export const CHECK_TIME_MS = 40;
/** Enough for code that runs for the first time, with a garbage collection in it. */
export const ADVICE_TIME_MS = 30;

export class OutOfTimeError extends Error {
  constructor() {
    super('the command took too long to check');
  }
}

const slot: { job?: () => void } = {};
const context = createContext(slot);
const script = new Script('job()');

const MAX_TRIES = 20;

/**
 * Runs the work and cuts it off when its time is up: a regular expression can take years over a text made for it, and
 * nothing else stops one. Only for work that neither waits nor leaves anything half done, since it may run again.
 */
export function withinTime<T>(milliseconds: number, work: () => T): T {
  let result: { value: T } | undefined;
  slot.job = () => {
    result = { value: work() };
  };
  let spent = 0;
  let timeout = milliseconds;
  // The clock runs on while a busy machine lets this process wait, so only the processor's time counts, and that of
  // two whole tries: the first one may have compiled, or collected garbage.
  for (let tries = 0; tries < MAX_TRIES && spent < 1.8 * milliseconds; tries++) {
    const startedAt = process.threadCpuUsage();
    try {
      script.runInContext(context, { timeout });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error;
    }
    if (result) return result.value;
    const { user, system } = process.threadCpuUsage(startedAt);
    spent += (user + system) / 1000;
    timeout = Math.min(2 * timeout, 4 * milliseconds);
  }
  throw new OutOfTimeError();
}
