import { messageOf } from './message-of.ts';

/** Lets all of the work end, then rejects if some failed: with how much, and the first reason. */
export async function settleAll(work: Promise<unknown>[], describe: (failures: number) => string): Promise<void> {
  const failures = (await Promise.allSettled(work)).filter((result) => result.status === 'rejected');
  if (!failures[0]) return;
  const cause: unknown = failures[0].reason;
  const reason = messageOf(cause);
  throw new Error(`${describe(failures.length)}: ${reason}`, { cause });
}
