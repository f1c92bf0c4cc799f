import { getSessionDraft } from '@velto/shared/config/drafts';
import { isAsBegun } from '../../sessions/records/choices.ts';
import type { RequestContext } from '../../transport/types.ts';
import { isLoopbackHost } from '../../triggers/host.ts';
import type { HandlerDeps } from '../deps.ts';
import { holdsOthersFiles } from './scan-files.ts';

type Deps = Pick<HandlerDeps, 'sessionManager' | 'windowManager' | 'messagingRegistry'>;

/**
 * Whether a chat can go unasked: "New chat" began it, it holds nothing, nothing was settled in it, and nobody has to do
 * with it but the window that leaves it.
 */
export async function isUnusedChat(
  { sessionManager, windowManager, messagingRegistry }: Deps,
  sessionId: string,
  leaving?: RequestContext,
): Promise<boolean> {
  const { sessions, readState } = sessionManager.engine;
  const isFree = () => {
    const session = sessions.get(sessionId);
    return (
      session?.begunWith !== undefined &&
      session.messages.length === 0 &&
      !session.messageCount &&
      !session.isProcessing &&
      isAsBegun(session) &&
      !getSessionDraft(sessionId) &&
      !readState.isViewed(session, leaving?.clientId) &&
      !windowManager?.isShown?.(sessionId, leaving?.webContentsId) &&
      !messagingRegistry?.getBindings(session.workspace.id).some((binding) => binding.sessionId === sessionId)
    );
  };
  const folder = sessionManager.getSessionPath(sessionId);
  // Something may come while the folder is read.
  return folder !== null && isFree() && !(await holdsOthersFiles(folder)) && isFree();
}

/** How long after a start the windows of other machines may take to come back, each with the chats that it shows. */
const OTHERS_RETURN_MS = 5 * 60_000;

/** For the start of a server, once its own windows are open. */
export function tidyAfterStart(deps: Deps & Pick<HandlerDeps, 'platform'>, host: string): void {
  const isAlone = deps.windowManager !== undefined && isLoopbackHost(host);
  const tidy = () =>
    deleteUnusedChats(deps).catch((error: unknown) =>
      deps.platform.logger.warn('Unused chats could not be deleted:', error),
    );
  setTimeout(tidy, isAlone ? 0 : OTHERS_RETURN_MS).unref();
}

/** Chats that were open when their windows were closed, and that no window has brought back. */
export async function deleteUnusedChats(deps: Deps, begunBefore = performance.timeOrigin): Promise<void> {
  const { sessionManager } = deps;
  for (const { id, createdAt = 0 } of sessionManager.engine.sessions.values()) {
    if (createdAt < begunBefore && (await isUnusedChat(deps, id))) await sessionManager.deleteSession(id);
  }
}
