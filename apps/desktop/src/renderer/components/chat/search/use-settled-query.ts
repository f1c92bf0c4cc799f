import { useStore } from 'jotai';
import { startTransition, useEffect, useState } from 'react';
import { sessionSearchTextAtom } from '../../../atoms/sessions/session-list.ts';

export const MIN_QUERY_LENGTH = 2;
export const SEARCH_DELAY_MS = 100;

export const toQuery = (text: string) => (text.length >= MIN_QUERY_LENGTH ? text.trim() : '');

/**
 * The search for the open chat, which follows after a pause: the list answers first, and no key makes the chat jump.
 */
export function useSettledQuery(): string {
  const store = useStore();
  const [settled, setSettled] = useState('');
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const follow = () => {
      const query = toQuery(store.get(sessionSearchTextAtom)?.trim() ?? '');
      clearTimeout(timer);
      timer = setTimeout(() => startTransition(() => setSettled(query)), query ? SEARCH_DELAY_MS : 0);
    };
    const stop = store.sub(sessionSearchTextAtom, follow);
    follow();
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [store]);
  return settled;
}
