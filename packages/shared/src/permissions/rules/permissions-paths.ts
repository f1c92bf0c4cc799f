/*
 * Names where permission rules lie at three levels: the application, a workspace and a source
 * within it.
 */
import { join } from 'node:path';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';
import { placeOf } from '../../workspaces/places.ts';

/** Holds `default.json`, the rules of the whole application. */
export function getAppPermissionsDir(): string {
  // The folder alone; a caller adds the file name, whereas the two functions below return whole
  // file paths.
  return join(CONFIG_DIR, 'permissions');
}

export function getWorkspacePermissionsPath(workspaceRootPath: string): string {
  return placeOf(workspaceRootPath, 'permissions.json');
}

export function getSourcePermissionsPath(workspaceRootPath: string, sourceSlug: string): string {
  return join(getWorkspaceSourcesPath(workspaceRootPath), sourceSlug, 'permissions.json');
}
