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

/**
 * Runs the work and cuts it off when its time is up: a regular expression can take years over a text made for it, and
 * nothing else stops one. Only for work that neither waits nor leaves anything half done, since it may run again.
 */
export function withinTime<T>(milliseconds: number, work: () => T): T {
  let result: { value: T } | undefined;
  slot.job = () => {
    result = { value: work() };
  };
  // The clock runs on while a busy machine lets this process wait, so only the processor's time counts. A virtual
  // machine counts there, too, how long it was halted itself, and a try may have compiled or collected garbage. So
  // there are several, the first ones short, and none counts for more than it was given.
  let spent = 0;
  for (
    let timeout = Math.ceil(milliseconds / 4);
    spent < 3 * milliseconds;
    timeout = Math.min(2 * timeout, 25 * milliseconds)
  ) {
    const startedAt = process.threadCpuUsage();
    try {
      script.runInContext(context, { timeout });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error;
    }
    if (result) return result.value;
    const { user, system } = process.threadCpuUsage(startedAt);
    spent += Math.min((user + system) / 1000, timeout);
  }
  throw new OutOfTimeError();
}
