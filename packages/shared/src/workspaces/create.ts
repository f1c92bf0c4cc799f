import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { loadConfigDefaults } from '../config/defaults.ts';
import type { WorkspaceConfig, WorkspaceDefaults } from '../config/types.ts';
import { getDefaultLabelConfig, LABEL_CONFIG_FILE, saveLabelConfig } from '../labels/config.ts';
import { getDefaultStatusConfig } from '../statuses/defaults.ts';
import { ensureDefaultIconFiles } from '../statuses/icons.ts';
import { saveStatusConfig, STATUS_CONFIG_FILE } from '../statuses/store.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { noteWorkspaceFolder } from '../utils/disk/workspace-presence.ts';
import { isInRepository } from './branches.ts';
import { isValidWorkspace, loadWorkspaceConfig, saveWorkspaceConfig } from './config.ts';
import { makeSessionsFolder } from './git-ignore.ts';
import { DEFAULT_WORKSPACES_DIR, getWorkspaceSkillsPath, getWorkspaceSourcesPath } from './paths.ts';
import { isDeadLink, OWN_FOLDER, placeOf, RECORD_FOLDERS } from './places.ts';
import { ensurePluginManifest } from './plugin-manifest.ts';
import { extractWorkspaceSlugFromPath, generateSlug } from './slug.ts';

/**
 * Writes only what is missing: a folder may have lost its `config.json` alone, and its statuses and labels are the
 * user's. Throws when `config-defaults.json` is missing or something can't be written.
 */
export function createWorkspaceAtPath(rootPath: string, name: string, defaults?: WorkspaceDefaults): WorkspaceConfig {
  const existing = loadWorkspaceConfig(rootPath);
  const config = existing ?? makeWorkspaceConfig(name, defaults);
  makeFolder(rootPath);
  // From here on this is the workspace, whatever was in its place before.
  noteWorkspaceFolder(rootPath);
  if (!existing) passDeadLinks(rootPath);
  for (const getPath of [getWorkspaceSourcesPath, getWorkspaceSkillsPath]) makeFolder(getPath(rootPath));
  makeSessionsFolder(rootPath);
  if (!existing) saveWorkspaceConfig(rootPath, config);
  // In a repository, what the user hasn't defined is no change to it. Readers know the defaults.
  if (!isInRepository(rootPath)) writeDefaults(rootPath, name);
  noteWorkspaceFolder(rootPath);
  return config;
}

function writeDefaults(rootPath: string, name: string): void {
  if (!existsSync(placeOf(rootPath, STATUS_CONFIG_FILE))) saveStatusConfig(rootPath, getDefaultStatusConfig());
  ensureDefaultIconFiles(rootPath);
  if (!existsSync(placeOf(rootPath, LABEL_CONFIG_FILE))) saveLabelConfig(rootPath, getDefaultLabelConfig());
  ensurePluginManifest(rootPath, name);
}

/**
 * Nothing can be kept in a folder that is a link to nowhere. Only a new workspace passes it by: to an older one it can
 * lead again, with all that is in there.
 */
function passDeadLinks(rootPath: string): void {
  for (const name of RECORD_FOLDERS) if (isDeadLink(join(rootPath, name))) makeFolder(join(rootPath, OWN_FOLDER, name));
}

/** For who changes a setting. Null for a file that can't be read: what is in it would be lost. */
export const configForChange = (
  rootPath: string,
  name = extractWorkspaceSlugFromPath(rootPath, 'workspace'),
): WorkspaceConfig | null => (isValidWorkspace(rootPath) ? loadWorkspaceConfig(rootPath) : makeWorkspaceConfig(name));

/** A path that doesn't exist yet, named after the workspace. */
export function generateUniqueWorkspacePath(name: string, baseDir: string): string {
  const path = join(baseDir, generateSlug(name));
  if (!existsSync(path)) return path;
  let number = 2;
  while (existsSync(`${path}-${number}`)) number++;
  return `${path}-${number}`;
}

export function discoverWorkspacesInDefaultLocation(): string[] {
  return attempt(
    () =>
      readdirSync(DEFAULT_WORKSPACES_DIR)
        .map((name) => join(DEFAULT_WORKSPACES_DIR, name))
        .filter(isValidWorkspace),
    [],
  );
}

function makeWorkspaceConfig(name: string, defaults?: WorkspaceDefaults): WorkspaceConfig {
  const { permissionMode, cyclablePermissionModes, localMcpServers } = loadConfigDefaults().workspaceDefaults;
  const now = Date.now();
  return {
    id: `ws_${randomUUID().slice(0, 8)}`,
    name,
    slug: generateSlug(name),
    defaults: { permissionMode, cyclablePermissionModes, enabledSourceSlugs: [], ...defaults },
    localMcpServers,
    createdAt: now,
    updatedAt: now,
  };
}
