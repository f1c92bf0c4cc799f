import { normalizePath, pathStartsWith } from '@velto/shared/utils/paths';
import { getWorkspaceAllowedDirs } from '../domain/index.ts';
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

/** Where a request may name this file, besides the home folder. What a chat works on can lie on any drive. */
export function callerFolders(deps: HandlerDeps, context: RequestContext, file: string): string[] {
  const workspaceId = callerWorkspace(deps, context);
  if (!workspaceId) return [];
  const path = normalizePath(file);
  // Only those around the file: a look at another one could wait for a network drive that is away.
  const around = deps.sessionManager
    .getWorkingFolders(workspaceId)
    .filter((folder) => path === normalizePath(folder) || pathStartsWith(path, normalizePath(folder)));
  return [...getWorkspaceAllowedDirs(workspaceId), ...around];
}
