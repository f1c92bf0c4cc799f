/*
 * Opens the chat of a session where it can be used: in the session list if it is visible there,
 * else at its card on a canvas. The canvases are searched just when the list does not show the
 * session, and a session without a card falls back to the list's route.
 */
import { useStore } from 'jotai';
import { focusAirNodeAtom } from '../../atoms/air.ts';
import { sessionMetaMapAtom } from '../../atoms/sessions/sessions.ts';
import { useOptionalAppShellContext } from '../../context/AppShellContext.tsx';
import { hasCanvas, type AirFocusTarget } from '../../lib/air/air-focus.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';

/**
 * Reads the canvases one after another and stops at the first that holds a match, so later ones
 * are not fetched. A failed read rejects through to the caller.
 */
async function findCard(workspaceId: string, sessionId: string): Promise<AirFocusTarget | undefined> {
  for (const { id: canvasId } of await desktopApi().listAirCanvases(workspaceId)) {
    const { blocks, groups = [] } = await desktopApi().getAirCanvas(workspaceId, canvasId);
    // A session may belong to a whole group instead of a block; the group's first block then
    // stands for it.
    const own = groups.find((group) => group.sessionId === sessionId);
    // Deleted blocks are passed over, and among several matches the last in the canvas wins.
    const block = blocks.findLast(
      (one) => !one.deletedAt && (one.sessionId === sessionId || one.id === own?.blockIds[0]),
    );
    if (!block) continue;
    // Stays undefined for a block outside any group.
    const groupId = groups.find(({ blockIds }) => blockIds.includes(block.id))?.id;
    return { workspaceId, canvasId, groupId, blockId: block.id };
  }
  return undefined;
}

/** A canvas keeps the chats of its cards itself: written into anywhere else, a message would reach no card. */
export function useOpenChat(): (sessionId: string) => Promise<void> {
  const store = useStore();
  const workspaceId = useOptionalAppShellContext()?.activeWorkspaceId;
  return async (sessionId) => {
    // Read from the store at the click, not at render, so the component does not render again with
    // each change of the session map.
    const listed = store.get(sessionMetaMapAtom).get(sessionId);
    // A hidden session is known but treated like an unknown one, which sends it to the canvas
    // search.
    const isListed = listed !== undefined && !listed.hidden;
    const card = !isListed && workspaceId && hasCanvas() ? await findCard(workspaceId, sessionId) : undefined;
    if (card) store.set(focusAirNodeAtom, card);
    else navigate(routes.view.allSessions(sessionId));
  };
}
