import { useAtomValue, useSetAtom } from 'jotai';
import { selectAtom } from 'jotai/utils';
import { useEffect, useMemo } from 'react';
import { ensureSessionMessagesLoadedAtom, loadedSessionsAtom } from '../atoms/sessions/sessions.ts';
import { reportError } from '../lib/error-reporter.ts';

export function useIsLoaded(sessionId: string): boolean {
  return useAtomValue(useMemo(() => selectAtom(loadedSessionsAtom, (loaded) => loaded.has(sessionId)), [sessionId]));
}

/** For a chat outside the panels: after an outage the window forgets its messages, so they are read once more. */
export function useLoadedMessages(sessionId: string | undefined): void {
  const load = useSetAtom(ensureSessionMessagesLoadedAtom);
  const isLoaded = useIsLoaded(sessionId ?? '');
  useEffect(() => {
    if (sessionId && !isLoaded) load(sessionId).catch(reportError);
  }, [sessionId, isLoaded, load]);
}
