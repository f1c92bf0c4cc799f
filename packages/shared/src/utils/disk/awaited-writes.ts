import { AsyncLocalStorage } from 'node:async_hooks';

interface Request {
  writes: Set<Promise<void>>;
  isAnswered: boolean;
}

const requests = new AsyncLocalStorage<Request>();

/**
 * Gives what `work` does, once all that it has saved is on the disk; rejects when it is not. At once where there is
 * nothing to wait for.
 */
export function untilWritten<T>(work: () => T): T | Promise<Awaited<T>> {
  const request: Request = { writes: new Set(), isAnswered: false };
  const result = requests.run(request, work);
  const isDone = !(result instanceof Promise) && request.writes.size === 0;
  request.isAnswered = isDone;
  return isDone ? result : settle(request, result);
}

async function settle<T>(request: Request, result: T): Promise<Awaited<T>> {
  const settled = await answerOf(request, result);
  await Promise.all(request.writes);
  return settled;
}

async function answerOf<T>(request: Request, result: T): Promise<Awaited<T>> {
  try {
    return await result;
  } finally {
    // What it has begun may go on for hours, and nobody would hear what that could not save.
    request.isAnswered = true;
  }
}

/** For changes that nobody has asked for: an answer neither waits for them nor fails with them. */
export function unasked<T>(work: () => T): T {
  return isAwaited() ? requests.run({ writes: new Set(), isAnswered: false }, work) : work();
}

/** Whether somebody waits for the disk in place of who is writing. */
export const isAwaited = (): boolean => requests.getStore()?.isAnswered === false;

export function noteWrite(written: Promise<void>): void {
  const { writes, isAnswered } = requests.getStore() ?? {};
  if (!writes || isAnswered) return;
  writes.add(written);
  // A failure stays, to be told.
  written.then(
    () => writes.delete(written),
    () => {},
  );
}
