import { useSetAtom } from 'jotai';
import { ensureSessionMessagesLoadedAtom } from '../../../atoms/sessions/sessions.ts';
import { useSession } from '../../../context/AppShellContext.tsx';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { useIsLoaded } from '../../../hooks/use-loaded-messages.ts';

/** The events of a step's hidden session reach the window anyway; once it is loaded, its text streams. */
export function useStepSession(sessionId: string) {
  const ensureLoaded = useSetAtom(ensureSessionMessagesLoadedAtom);
  // An outage makes the window forget the messages.
  const isLoaded = useIsLoaded(sessionId);
  const { isLoading, error } = useAnswer(() => ensureLoaded(sessionId), `${sessionId} ${isLoaded}`);
  return { session: useSession(sessionId), isLoading, error };
}
