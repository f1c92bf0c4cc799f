import { useSyncExternalStore } from 'react';

const COMPACT = '(max-width: 767.98px)';

const subscribe = (listener: () => void) => {
  const query = window.matchMedia(COMPACT);
  query.addEventListener('change', listener);
  return () => query.removeEventListener('change', listener);
};

/** Whether the window is too narrow for a list beside a chat. */
export const useCompactMode = (): boolean => useSyncExternalStore(subscribe, () => window.matchMedia(COMPACT).matches);
