import type { RequestContext } from '../transport/types.ts';
import type { HandlerDeps } from './deps.ts';

/** The workspace that the request's client or window is in. */
export function callerWorkspace(
  { windowManager }: Pick<HandlerDeps, 'windowManager'>,
  { workspaceId, webContentsId }: RequestContext,
): string | undefined {
  if (workspaceId) return workspaceId;
  return (webContentsId !== undefined && windowManager?.getWorkspaceForWindow(webContentsId)) || undefined;
}

/** The user of such a window may have picked any file of this machine, but clients elsewhere never picked one here. */
export const isOwnWindow = (
  { windowManager }: Pick<HandlerDeps, 'windowManager'>,
  { webContentsId }: RequestContext,
): boolean => windowManager !== undefined && webContentsId !== undefined;
