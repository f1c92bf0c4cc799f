import { debug } from '../../utils/debug.ts';

/** Calls a callback if there is one. Its failure is its owner's, and must not keep others from being told. */
export function notify<Args extends unknown[]>(
  callback: ((...args: Args) => unknown) | undefined,
  ...args: Args
): void {
  const fail = (error: unknown) => debug('[ConfigWatcher] A callback failed:', error);
  try {
    const result = callback?.(...args);
    if (result instanceof Promise) result.catch(fail);
  } catch (error) {
    fail(error);
  }
}
