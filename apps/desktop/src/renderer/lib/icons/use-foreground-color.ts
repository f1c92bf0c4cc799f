import { useSyncExternalStore } from 'react';
import { getForegroundColor } from './svg.ts';

const listeners = new Set<() => void>();
let observer: MutationObserver | undefined;
/** Remembered, since asking makes the browser compute the page's styles. */
let color: string | undefined;

function noteChange(): void {
  color = undefined;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  if (!observer) {
    color = undefined;
    observer = new MutationObserver(noteChange);
    // The mode is a class of the root; a theme is a style sheet.
    observer.observe(document.documentElement, { attributes: true });
    observer.observe(document.head, { childList: true, characterData: true, subtree: true });
  }
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    observer?.disconnect();
    observer = undefined;
  };
}

export const useForegroundColor = (): string => useSyncExternalStore(subscribe, () => (color ??= getForegroundColor()));
