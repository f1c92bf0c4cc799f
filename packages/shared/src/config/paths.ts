import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR } from '../utils/paths.ts';

export const CONFIG_FILE: string = join(CONFIG_DIR, 'config.json');
/** The configuration as it was last saved, for when its own file is damaged. */
export const LAST_CONFIG_FILE: string = join(CONFIG_DIR, 'last-config.json');
export const CONFIG_DEFAULTS_FILE: string = join(CONFIG_DIR, 'config-defaults.json');
export const PREFERENCES_FILE: string = join(CONFIG_DIR, 'preferences.json');
export const DRAFTS_FILE: string = join(CONFIG_DIR, 'drafts.json');

/** Holds the application's own data of each workspace, not the workspace folders. */
export const WORKSPACES_DIR: string = join(CONFIG_DIR, 'workspaces');

export function getConfigPath(): string {
  return CONFIG_FILE;
}

export function getPreferencesPath(): string {
  return PREFERENCES_FILE;
}

export function getWorkspaceDataPath(workspaceId: string): string {
  return join(WORKSPACES_DIR, workspaceId);
}

export function ensureWorkspaceDir(workspaceId: string): string {
  const path = getWorkspaceDataPath(workspaceId);
  mkdirSync(path, { recursive: true });
  return path;
}
