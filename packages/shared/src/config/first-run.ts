import { join } from 'node:path';
import { tryReadJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { DEFAULT_WORKSPACES_DIR } from '../workspaces/paths.ts';
import { keepLastConfig } from './backup.ts';
import { ensureConfigDir } from './defaults.ts';
import { isWholeConfig, toConfig } from './mend.ts';
import { CONFIG_FILE } from './paths.ts';
import { readStoredConfig, saveConfig } from './storage.ts';
import type { Workspace } from './types.ts';
import { addWorkspace, getWorkspaces } from './workspaces.ts';

/** Mends the configuration, or writes an empty one when there is none; true when it did either. */
export function ensureStoredConfig(): boolean {
  ensureConfigDir();
  const found = tryReadJsonFileSync(CONFIG_FILE);
  if (isWholeConfig(found)) {
    keepLastConfig(found as object);
    return false;
  }
  const sound = { workspaces: [], activeSessionId: null, ...(isRecord(found) && found) };
  saveConfig(readStoredConfig() ?? toConfig({ ...sound, workspaces: [] })!);
  return true;
}

/** Gives a new user a workspace to start in; undefined when there is one already. */
export function ensureFirstWorkspace(): Workspace | undefined {
  ensureStoredConfig();
  if (getWorkspaces().length > 0) return undefined;
  return addWorkspace({ name: 'My Workspace', rootPath: join(DEFAULT_WORKSPACES_DIR, 'my-workspace') });
}
