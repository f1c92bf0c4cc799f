import { getSessionDraft } from '@velto/shared/config/drafts';
import type { RequestContext } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';
import { scanSessionDirectory } from './scan-files.ts';

/** Whether a chat that a window began and left can go unasked: it holds nothing, and nobody else has to do with it. */
export async function isUnusedChat(
  { sessionManager, windowManager, messagingRegistry }: HandlerDeps,
  { clientId, webContentsId }: RequestContext,
  sessionId: string,
): Promise<boolean> {
  const { sessions, readState } = sessionManager.engine;
  const isFree = () => {
    const session = sessions.get(sessionId);
    return (
      session !== undefined &&
      session.messages.length === 0 &&
      !session.messageCount &&
      !session.isProcessing &&
      !getSessionDraft(sessionId) &&
      !readState.isViewed(session, clientId) &&
      !windowManager?.isShown?.(sessionId, webContentsId) &&
      !messagingRegistry?.getBindings(session.workspace.id).some((binding) => binding.sessionId === sessionId)
    );
  };
  const folder = sessionManager.getSessionPath(sessionId);
  if (!folder || !isFree()) return false;
  const files = await scanSessionDirectory(folder);
  // Something may have come meanwhile.
  return files.length === 0 && isFree();
}
