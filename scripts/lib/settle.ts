/*
 * Polls a check until it returns something falsy; once the patience is spent, the fault it
 * returned last becomes the message of the error.
 */
import { setTimeout as wait } from 'node:timers/promises';

export const PATIENCE_MS = 60_000;

type Fault = string | false | undefined;

/** Waits until `findFault` finds none. */
export async function settle(
  findFault: () => Fault | Promise<Fault>,
  { patienceMs = PATIENCE_MS, everyMs = 50 } = {},
): Promise<void> {
  const end = Date.now() + patienceMs;
  for (let fault = await findFault(); fault; fault = await findFault()) {
    if (Date.now() > end) throw new Error(fault);
    await wait(everyMs);
  }
}
