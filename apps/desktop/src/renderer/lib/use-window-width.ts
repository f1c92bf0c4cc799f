import { useSyncExternalStore } from 'react';

function subscribe(listener: () => void): () => void {
  const observer = new ResizeObserver(listener);
  observer.observe(document.body);
  return () => observer.disconnect();
}

/** Whether the window has less room than this for its content. */
export const useIsNarrowerThan = (pixels: number): boolean =>
  useSyncExternalStore(subscribe, () => window.innerWidth < pixels);
