import { atomWithStorage } from 'jotai/utils';

/** Kept in the browser's store, which all windows share. Read at once, or the first frame would show the default. */
export const persistedAtom = <Value>(name: string, fallback: Value) =>
  atomWithStorage<Value>(`velto-${name}`, fallback, undefined, { getOnInit: true });
