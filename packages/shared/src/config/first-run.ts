import { join } from 'node:path';
import { DEFAULT_WORKSPACES_DIR } from '../workspaces/paths.ts';
import { ensureConfigDir } from './defaults.ts';
import { mendStoredConfig } from './mend.ts';
import { loadStoredConfig, saveConfig } from './storage.ts';
import type { Workspace } from './types.ts';
import { addWorkspace, getWorkspaces } from './workspaces.ts';

/** Mends the configuration, or writes an empty one when there is none; true when it did either. */
export function ensureStoredConfig(): boolean {
  ensureConfigDir();
  if (mendStoredConfig()) return true;
  if (loadStoredConfig()) return false;
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  return true;
}

/** Gives a new user a workspace to start in; undefined when there is one already. */
export function ensureFirstWorkspace(): Workspace | undefined {
  ensureStoredConfig();
  if (getWorkspaces().length > 0) return undefined;
  return addWorkspace({ name: 'My Workspace', rootPath: join(DEFAULT_WORKSPACES_DIR, 'my-workspace') });
}
