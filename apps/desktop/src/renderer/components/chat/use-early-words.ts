import { useLayoutEffect } from 'react';
import { useAppShellContext } from '../../context/AppShellContext.tsx';

/** What was written while the first message made the chat stands in its composer, and is its draft from now on. */
export function useEarlyWords(draftId: string, sessionId: string | undefined): void {
  const { getDraft, onInputChange, giveBackInput } = useAppShellContext();
  // Before the next key, which is the chat's.
  useLayoutEffect(() => {
    const text = sessionId && getDraft(draftId);
    if (!text) return;
    onInputChange(draftId, '');
    giveBackInput(sessionId, text);
  }, [draftId, sessionId, getDraft, onInputChange, giveBackInput]);
}
