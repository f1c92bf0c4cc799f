import { useSyncExternalStore } from 'react';

function subscribe(listener: () => void): () => void {
  const observer = new ResizeObserver(listener);
  observer.observe(document.body);
  return () => observer.disconnect();
}

/** Media queries know nothing of the window's zoom. */
const width = () => window.innerWidth / (document.documentElement.currentCSSZoom ?? 1);

/** Whether the window has less room than this for its content. */
export const useIsNarrowerThan = (pixels: number): boolean => useSyncExternalStore(subscribe, () => width() < pixels);
