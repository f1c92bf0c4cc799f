import { existsSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { getCredentialManager } from '../credentials/manager.ts';
import { credentialsFile } from '../credentials/secure-storage.ts';
import { listUntriedCopies } from '../credentials/set-aside.ts';
import { debug } from '../utils/debug.ts';
import { filesIn } from '../utils/disk/file-queue.ts';
import { tryReadJsonFileSync } from '../utils/disk/files.ts';
import { writeJsonFile } from '../utils/disk/json-store.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { expandPath, toPortablePath } from '../utils/paths.ts';
import { isWorkspaceAway, noteWorkspaceAway, noteWorkspaceFolder } from '../utils/disk/workspace-presence.ts';
import { isValidWorkspace } from '../workspaces/config.ts';
import { createWorkspaceAtPath } from '../workspaces/create.ts';
import { mayRestoreFiles } from '../utils/disk/git-folder.ts';
import { noteEarlierPlaces } from '../workspaces/inside.ts';
import { getDefaultWorkspacesDir } from '../workspaces/paths.ts';
import { holdsNothing } from '../utils/disk/read-for-change.ts';
import { backupConfigFile, findConfigBackup, keepLastConfig, removeTokensFromSetAsideConfigs } from './backup.ts';
import { isWholeConfig, mendConfig, toConfig } from './mend.ts';
import { CONFIG_FILE, LAST_CONFIG_FILE, WORKSPACES_DIR } from './paths.ts';
import { moveProxyPasswordsToStore, moveTokensToStore } from './secrets/tokens.ts';
import type { StoredConfig, Workspace } from './types.ts';

/**
 * The configuration ready for use: workspace paths are absolute, and listed folders that are missing in
 * the default place at first sight are made anew.
 * Null when there is no usable file; never throws. Tokens of remote servers are not filled in.
 */
export function loadStoredConfig(): StoredConfig | null {
  const config = readStoredConfig();
  return config && { ...config, workspaces: config.workspaces.map(openWorkspaceEntry) };
}

/**
 * The configuration as it stands in the file; cheap, for who only wants a setting. What is damaged in it holds as it was
 * last saved: one comma too many takes no chat its workspace or its model.
 */
export function readStoredConfig(): StoredConfig | null {
  return existsSync(CONFIG_FILE) ? toConfig(mendConfig(tryReadJsonFileSync(CONFIG_FILE))) : null;
}

export function openWorkspaceEntry(entry: Workspace): Workspace {
  const rootPath = expandPath(entry.rootPath);
  noteEarlierPlaces(rootPath, entry.earlierPaths);
  if (isElsewhere(rootPath) && !existsSync(rootPath)) noteWorkspaceAway(rootPath, entry.folder?.id);
  // An empty stand-in would pass for the workspace, and be in the way when that comes back.
  if (isWorkspaceAway(rootPath)) return { ...entry, rootPath };
  if (!isValidWorkspace(rootPath) && mayRestoreFiles(rootPath)) {
    // A power cut can leave settings with nothing in them, which pass for somebody else's.
    const settings = join(rootPath, 'config.json');
    if (holdsNothing(settings)) notePassedOverFile(settings);
    try {
      createWorkspaceAtPath(rootPath, entry.name || basename(rootPath));
    } catch (error) {
      // The empty place where a drive will be belongs to the system.
      if (!existsSync(rootPath)) noteWorkspaceAway(rootPath);
      debug('[config] Failed to create workspace at', `${rootPath}:`, error);
    }
  }
  if (isValidWorkspace(rootPath)) noteWorkspaceFolder(rootPath);
  return { ...entry, rootPath };
}

/** The user chose the place, so a missing folder was moved or renamed, or its drive is away. */
const isElsewhere = (rootPath: string): boolean => dirname(rootPath) !== getDefaultWorkspacesDir();

export function saveConfig(config: StoredConfig): void {
  const record = moveProxyPasswordsToStore(moveTokensToStore(config));
  const workspaces = record.workspaces.map((entry) => ({ ...entry, rootPath: toPortablePath(entry.rootPath) }));
  const stored = { ...record, workspaces };
  // For the user to hear what the configuration was taken from.
  const backup = isWholeConfig(tryReadJsonFileSync(CONFIG_FILE)) ? undefined : findConfigBackup();
  backupConfigFile();
  writeJsonFile(CONFIG_FILE, stored, isWholeConfig, backup?.path);
  keepLastConfig(stored);
  removeTokensFromSetAsideConfigs();
}

/** Changes what is in the file at this moment; false when there is no usable file, and then nothing is written. */
export function updateStoredConfig(change: (config: StoredConfig) => void): boolean {
  const config = readStoredConfig();
  if (!config) return false;
  change(config);
  saveConfig(config);
  return true;
}

/** What is still on its way to the file would bring it back. */
export async function removeConfigFile(): Promise<void> {
  await filesIn(CONFIG_FILE)
    .written()
    .catch(() => {});
  for (const path of [CONFIG_FILE, LAST_CONFIG_FILE]) rmSync(path, { force: true });
}

/** Deletes the configuration with its secrets and everything under its `workspaces` folder. Nothing asks again. */
export async function clearAllConfig(): Promise<void> {
  await removeConfigFile();
  await getCredentialManager().written();
  rmSync(credentialsFile(), { force: true });
  // The secrets in these copies would come back at a later start.
  for (const copy of listUntriedCopies(credentialsFile())) rmSync(copy, { force: true });
  getCredentialManager().clearCache();
  rmSync(WORKSPACES_DIR, { recursive: true, force: true });
}
