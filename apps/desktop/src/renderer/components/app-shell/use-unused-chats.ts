/*
 * Remembers the chats that have been visible and looks, after a change of the visible ones, for
 * those that are gone. Each of these is forgotten first and then deleted if it still seems unused
 * and has no draft. A subscription to the store fills the same set between drawings.
 */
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
  const opened = useRef(new Set(visible));
  const latest = useLatest(useAppShellContext());
  // One that is opened and left between two drawings is never among what was drawn.
  useEffect(
    () =>
      store.sub(visibleSessionIdsAtom, () => store.get(visibleSessionIdsAtom).forEach((id) => opened.current.add(id))),
    [store],
  );
  useEffect(() => {
    // Asks the store too, because a chat can have come back into view since this drawing.
    const isOpen = (id: string) => visible.has(id) || store.get(visibleSessionIdsAtom).has(id);
    const left = [...opened.current].filter((id) => !isOpen(id));
    // Forgotten before the deletion starts, so another run of the effect can't begin a second one.
    // A chat that is opened again is added again.
    for (const id of left) opened.current.delete(id);
    const tidy = async (id: string) => {
      const { hasDraft } = latest();
      const session = store.get(sessionAtomFamily(id));
      if (!session || !seemsUnused(session) || hasDraft(id)) return;
      // The session leaves the store only after deleteChat has answered with a truthy value;
      // otherwise it stays in the list.
      if (await deleteChat(id, true)) store.set(removeSessionAtom, id);
    };
    for (const id of left) tidy(id).catch(reportError);
  }, [visible, store, latest]);
}
