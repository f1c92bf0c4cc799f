export type KeyedMutex = <T>(key: string, step: () => T | Promise<T>) => Promise<T>;

/** Runs the steps of one key one after the other; a step that fails does not stop the next. */
export function createKeyedMutex(): KeyedMutex {
  const last = new Map<string, Promise<unknown>>();
  return async (key, step) => {
    const previous = last.get(key);
    const run = (async () => {
      await previous?.catch(() => undefined);
      return step();
    })();
    last.set(key, run);
    try {
      return await run;
    } finally {
      if (last.get(key) === run) last.delete(key);
    }
  };
}
