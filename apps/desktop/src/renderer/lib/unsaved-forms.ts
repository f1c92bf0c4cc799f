import { useSyncExternalStore } from 'react';
import { beforeClose } from './before-close.ts';
import * as storage from './storage.ts';

/**
 * What was typed into forms with a Save button. It outlives the page that a form stands on, so that a look elsewhere
 * costs nothing, and is asked about before the window's own page goes.
 */
const forms = new Map<string, unknown>();
const listeners = new Set<() => void>();

/** Written over an hour, so they outlive the window too, and any other can go on with them. Others can hold secrets. */
const isLasting = (key: string): boolean => /^(?:flow|task)\//.test(key);

/** Forms that somebody has typed into here: another window may have begun another one in the meantime. */
const typedHere = new Set<string>();

const isSame = (key: string, stored: string | null): boolean =>
  stored !== null && stored === JSON.stringify(forms.get(key));
const isStored = (key: string): boolean => isSame(key, storage.getRaw(storage.KEYS.unsavedForm, key));
beforeClose(() => [...forms.keys()].every(isStored));

export const getUnsavedForm = <Form>(key: string): Form | undefined => forms.get(key) as Form | undefined;

/** Undefined once it is saved or given up. */
export function keepForm(key: string, form: unknown): void {
  const isOthers = form === undefined && !isStored(key);
  take(key, form);
  if (form === undefined) typedHere.delete(key);
  else typedHere.add(key);
  if (!isLasting(key) || isOthers) return;
  try {
    if (form !== undefined) return storage.setRaw(storage.KEYS.unsavedForm, JSON.stringify(form), key);
  } catch {
    // The store is full, and an older state must not be taken for the latest.
  }
  storage.remove(storage.KEYS.unsavedForm, key);
}

function take(key: string, form: unknown): void {
  if (form === undefined) forms.delete(key);
  else forms.set(key, form);
  for (const listener of listeners) listener();
}

const takeStored = (key: string): void => take(key, storage.get(storage.KEYS.unsavedForm, undefined, key));

for (const key of storage.listSuffixes(storage.KEYS.unsavedForm)) takeStored(key);
window.addEventListener('storage', ({ key: entry, oldValue, newValue }) => {
  const key = entry && storage.suffixOf(storage.KEYS.unsavedForm, entry);
  // Saved or given up elsewhere as it is here, it is no longer unsaved.
  const isDone = key && newValue === null && isSame(key, oldValue);
  if (isDone) typedHere.delete(key);
  if (key && !typedHere.has(key)) takeStored(key);
});

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const useUnsavedForm = <Form>(key: string): Form | undefined =>
  useSyncExternalStore(subscribe, () => getUnsavedForm<Form>(key));
