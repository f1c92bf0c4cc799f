import { realpath } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { CONFIG_DIR, normalizePath, pathStartsWith } from '@velto/shared/utils/paths';
import { getWorkspaceAllowedDirs, validateFilePath } from '../domain/index.ts';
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
export const isOwnWindow = ({ webContentsId }: RequestContext): boolean => webContentsId !== undefined;

/** The application's own settings; a text in their place would take every workspace off the list. */
const SETTINGS_FILE = /^(?:config\.json|\.server)/;

/** The real path of a file that a request names, once it is known that the caller may use it. */
export async function callerFile(deps: HandlerDeps, context: RequestContext, path: string): Promise<string> {
  const file = await validateFilePath(path, callerFolders(deps, context, path));
  if (isOwnWindow(context) || !SETTINGS_FILE.test(basename(file))) return file;
  const folder = await realpath(CONFIG_DIR).catch(() => CONFIG_DIR);
  if (dirname(file) === folder) throw new Error("Access denied: the settings are for this machine's own windows");
  return file;
}

/** Where a request may name this file, besides the home folder. What a chat works on can lie on any drive. */
function callerFolders(deps: HandlerDeps, context: RequestContext, file: string): string[] {
  const workspaceId = callerWorkspace(deps, context);
  if (!workspaceId) return [];
  const path = normalizePath(file);
  // Only those around the file: a look at another one could wait for a network drive that is away.
  const around = deps.sessionManager
    .getWorkingFolders(workspaceId)
    .filter((folder) => path === normalizePath(folder) || pathStartsWith(path, normalizePath(folder)));
  return [...getWorkspaceAllowedDirs(workspaceId), ...around];
}
