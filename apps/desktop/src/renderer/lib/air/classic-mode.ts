/* oxlint-disable velto-agent/no-localstorage -- read before the first paint, under a key outside the table */
import { useSyncExternalStore } from 'react';
import { desktopApi } from '../desktop-api.ts';

const KEY = 'velto.classicModeEnabled';

export const CLASSIC_MODE_EVENT = 'velto:classic-mode-changed';

/** What a storage that refuses could not take. */
let unstored: boolean | undefined;

/** In classic mode a window starts in the shell, and the canvas can be closed. */
export function getClassicModeEnabled(): boolean {
  try {
    const stored = localStorage.getItem(KEY);
    return stored === null ? desktopApi().isClassicModeDefault() : stored === 'true';
  } catch {
    return false;
  }
}

export function setClassicModeEnabled(value: boolean): void {
  try {
    localStorage.setItem(KEY, String(value));
    unstored = undefined;
  } catch {
    unstored = value;
  }
  window.dispatchEvent(new CustomEvent(CLASSIC_MODE_EVENT, { detail: value }));
}

function subscribe(onChange: () => void): () => void {
  window.addEventListener(CLASSIC_MODE_EVENT, onChange);
  window.addEventListener('storage', onChange);
  return () => {
    window.removeEventListener(CLASSIC_MODE_EVENT, onChange);
    window.removeEventListener('storage', onChange);
  };
}

export const useClassicMode = (): boolean => useSyncExternalStore(subscribe, () => unstored ?? getClassicModeEnabled());
