import { useState } from 'react';
import { get, set, type StorageKey } from '../lib/storage.ts';

/** State of this window that the next one begins with. Open windows don't follow it. */
export function useStoredState<T>(key: StorageKey, fallback: T, suffix?: string) {
  const [value, setValue] = useState(() => get(key, fallback, suffix));
  const commit = (next: T) => {
    setValue(next);
    set(key, next, suffix);
  };
  return [value, commit] as const;
}
