import { setTimeout as wait } from 'node:timers/promises';

export const PATIENCE_MS = 60_000;

/** Waits until `findFault` finds none. */
export async function settle(findFault: () => Promise<string | false | undefined>): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  for (let fault = await findFault(); fault; fault = await findFault()) {
    if (Date.now() > end) throw new Error(fault);
    await wait(50);
  }
}
