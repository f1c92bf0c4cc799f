import { useEffect, useState } from 'react';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { DRAFT_CHANGED, showDraft, type DraftChange } from '../lib/drafts/show-draft.ts';

/** The text of a field that is kept like a composer's: a look at another view doesn't cost it, nor does a restart. */
export function useDraftText(draftId: string): [text: string, change: (text: string) => void] {
  const { getDraft, onInputChange } = useAppShellContext();
  const [text, setText] = useState(() => getDraft(draftId));
  useEffect(() => {
    const follow = (event: Event) => {
      const { sessionId, text: next } = (event as CustomEvent<DraftChange>).detail;
      if (sessionId === draftId && next !== undefined) setText(next);
    };
    window.addEventListener(DRAFT_CHANGED, follow);
    // The draft may have changed since the field was drawn.
    showDraft(draftId, getDraft(draftId));
    return () => window.removeEventListener(DRAFT_CHANGED, follow);
  }, [draftId, getDraft]);
  const change = (next: string) => {
    setText(next);
    onInputChange(draftId, next);
  };
  return [text, change];
}
