import { useState } from 'react';
import { get, set, type StorageKey } from '../../lib/storage.ts';

/** State of this window that the next one begins with. Open windows don't follow it. */
export function useStoredState<T>(key: StorageKey, fallback: T, workspaceId?: string) {
  const [value, setValue] = useState(() => get(key, fallback, workspaceId));
  const commit = (next: T) => {
    setValue(next);
    set(key, next, workspaceId);
  };
  return [value, commit] as const;
}
