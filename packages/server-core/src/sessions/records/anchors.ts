import { getSessionPath } from '@velto/shared/sessions/paths';
import { claudeTurnAnchors, piTurnAnchors } from '@velto/shared/sessions/turn-anchors';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** A place in a backend's conversation. */
export interface Anchor {
  sdkSessionId: string;
  turnId: string;
}

export const folderOf = ({ workspace, id }: ManagedSession): string => getSessionPath(workspace.rootPath, id);

const logFailure = (session: ManagedSession) => (error: unknown) =>
  sessionLogger().warn(`The turn anchors of session ${session.id} were not saved:`, error);

/** Notes under which id the backend knows a reply. Nobody waits for it: without it a branch is only less exact. */
export function recordAnchor(session: ManagedSession, provider: string, messageId: string, turnId: string): void {
  const { sdkSessionId, isDeleted } = session;
  if (!sdkSessionId || isDeleted) return;
  const folder = folderOf(session);
  if (provider === 'pi') piTurnAnchors.save(folder, messageId, turnId).catch(logFailure(session));
  if (provider === 'anthropic') {
    claudeTurnAnchors.save(folder, messageId, { sdkSessionId, sdkMessageUuid: turnId }).catch(logFailure(session));
  }
}

/** The session begins a conversation from nothing. Claude's anchors name their conversation, and stay good. */
export function dropStaleAnchors(session: ManagedSession): void {
  piTurnAnchors.clear(folderOf(session)).catch(logFailure(session));
}

/** By message id; `sdkSessionId` is the session's present conversation. */
export async function loadAnchors(
  provider: string,
  folder: string,
  sdkSessionId: string,
): Promise<Map<string, Anchor>> {
  if (provider === 'pi') {
    const { anchors } = await piTurnAnchors.load(folder);
    return new Map(Object.entries(anchors).map(([id, turnId]) => [id, { sdkSessionId, turnId }]));
  }
  const { anchors } = await claudeTurnAnchors.load(folder);
  return new Map(
    Object.entries(anchors).map(([id, anchor]) => [
      id,
      { sdkSessionId: anchor.sdkSessionId, turnId: anchor.sdkMessageUuid },
    ]),
  );
}

export function copyAnchors(provider: string, from: string, to: string, messageIds: string[]): Promise<void> {
  return (provider === 'pi' ? piTurnAnchors : claudeTurnAnchors).copyForBranch(from, to, messageIds);
}
