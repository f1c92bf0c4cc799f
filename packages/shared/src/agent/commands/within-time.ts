import { createContext, Script } from 'node:vm';

/** What one question about a command line may cost, whatever the line and the users' patterns hold. */
export const CHECK_TIME_MS = 15;
export const ADVICE_TIME_MS = 6;

export class OutOfTimeError extends Error {
  constructor() {
    super('the command took too long to check');
  }
}

const slot: { job?: () => void } = {};
const context = createContext(slot);
const script = new Script('job()');

/**
 * Runs the work and cuts it off when its time is up: a regular expression can take years over a text made for it, and
 * nothing else stops one. Only for work that neither waits nor leaves anything half done.
 */
export function withinTime<T>(milliseconds: number, work: () => T): T {
  const startedAt = process.threadCpuUsage();
  let result: { value: T } | undefined;
  while (!result) {
    slot.job = () => {
      result = { value: work() };
    };
    try {
      script.runInContext(context, { timeout: milliseconds });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error;
      // The clock runs on while a busy machine lets this process wait; then the work deserves another chance.
      const { user, system } = process.threadCpuUsage(startedAt);
      if (user + system > (milliseconds * 1000) / 2) throw new OutOfTimeError();
    }
  }
  return result.value;
}
