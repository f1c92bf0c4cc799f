import { useSyncExternalStore } from 'react';

const isDark = (): boolean => document.documentElement.classList.contains('dark');

function subscribe(notify: () => void): () => void {
  const observer = new MutationObserver(notify);
  observer.observe(document.documentElement, { attributeFilter: ['class'] });
  return () => observer.disconnect();
}

/** For what is drawn with fixed colours and so can't follow the page's own. */
export const useIsDark = (): boolean => useSyncExternalStore(subscribe, isDark, () => false);
