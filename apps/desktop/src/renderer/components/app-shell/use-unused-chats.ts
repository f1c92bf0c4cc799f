import { useAtomValue, useStore } from 'jotai';
import { useEffect, useRef } from 'react';
import { visibleSessionIdsAtom } from '../../atoms/panel-stack.ts';
import { removeSessionAtom, sessionAtomFamily } from '../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { reportError } from '../../lib/error-reporter.ts';
import { deleteChat } from '../../lib/sessions/delete-chat.ts';
import { seemsUnused } from '../../lib/sessions/unused-chats.ts';
import { useLatest } from '../../lib/use-latest.ts';

/** Deletes chats that were opened and left without a word: they would only litter the list. */
export function useUnusedChats(): void {
  const store = useStore();
  const visible = useAtomValue(visibleSessionIdsAtom);
  const before = useRef(visible);
  const latest = useLatest(useAppShellContext());
  useEffect(() => {
    const left = [...before.current].filter((id) => !visible.has(id));
    before.current = visible;
    const tidy = async (id: string) => {
      const { hasDraft } = latest();
      const session = store.get(sessionAtomFamily(id));
      if (!session || !seemsUnused(session) || hasDraft(id)) return;
      if (await deleteChat(id, true)) store.set(removeSessionAtom, id);
    };
    for (const id of left) tidy(id).catch(reportError);
  }, [visible, store, latest]);
}
