import { useSetAtom } from 'jotai';
import { ensureSessionMessagesLoadedAtom } from '../../../atoms/sessions/sessions.ts';
import { useSession } from '../../../context/AppShellContext.tsx';
import { useAnswer } from '../../../hooks/use-answer.ts';

/** The events of a step's hidden session reach the window anyway; once it is loaded, its text streams. */
export function useStepSession(sessionId: string) {
  const ensureLoaded = useSetAtom(ensureSessionMessagesLoadedAtom);
  const { isLoading, error } = useAnswer(() => ensureLoaded(sessionId), sessionId);
  return { session: useSession(sessionId), isLoading, error };
}
