import { useSyncExternalStore } from 'react';

function subscribe(listener: () => void): () => void {
  const observer = new ResizeObserver(listener);
  observer.observe(document.body);
  return () => observer.disconnect();
}

/** Whether the window has less room than this for its content. */
export const useIsNarrowerThan = (pixels: number): boolean =>
  useSyncExternalStore(subscribe, () => window.innerWidth < pixels);

/** Whether the window is too narrow for a list beside a chat. */
export const useCompactMode = (): boolean => useIsNarrowerThan(768);
