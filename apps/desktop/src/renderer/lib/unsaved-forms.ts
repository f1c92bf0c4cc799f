import { useSyncExternalStore } from 'react';
import { beforeClose } from './before-close.ts';

/**
 * What was typed into forms with a Save button. It outlives the page that a form stands on, so that a look elsewhere
 * costs nothing, and is asked about before the window's own page goes.
 */
const forms = new Map<string, unknown>();
const listeners = new Set<() => void>();
beforeClose(() => forms.size === 0);

export const getUnsavedForm = <Form>(key: string): Form | undefined => forms.get(key) as Form | undefined;

/** Undefined once it is saved or given up. */
export function keepForm(key: string, form: unknown): void {
  if (form === undefined) forms.delete(key);
  else forms.set(key, form);
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const useUnsavedForm = <Form>(key: string): Form | undefined =>
  useSyncExternalStore(subscribe, () => getUnsavedForm<Form>(key));
