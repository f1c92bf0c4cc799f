import { existsSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parsePermissionMode } from '../permissions/mode-types.ts';
import { normalizeCyclableModes } from '../config/defaults.ts';
import { normalizeThinkingLevel } from '../config/models/thinking.ts';
import type { WorkspaceConfig, WorkspaceDefaults } from '../config/types.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { writeJsonFile } from '../utils/disk/json-store.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { readName } from '../utils/read-name.ts';
import { requireWorkspacePresent } from '../utils/disk/workspace-presence.ts';
import { isInRepository } from './branches.ts';
import { hideOwnSettings } from './git-ignore.ts';
import { openPath, storePath } from './inside.ts';
import { DEFAULT_WORKSPACES_DIR } from './paths.ts';
import { OWN_FOLDER, placeOf } from './places.ts';
import { extractWorkspaceSlugFromPath } from './slug.ts';

const configPath = (rootPath: string) => placeOf(rootPath, 'config.json');

/** Only that there is a file of ours: a damaged one must not pass for a missing one and be overwritten. */
export function isValidWorkspace(rootPath: string): boolean {
  return existsSync(configPath(rootPath));
}

export function loadWorkspaceConfig(rootPath: string): WorkspaceConfig | null {
  try {
    const config = readJsonFileSync(configPath(rootPath));
    if (!isRecord(config)) throw new Error('It holds no settings');
    const { defaults, ...stored } = config as unknown as WorkspaceConfig;
    if (defaults && !isRecord(defaults)) notePassedOverFile(configPath(rootPath));
    const rest = { ...stored, name: readName(stored.name, extractWorkspaceSlugFromPath(rootPath, '')) };
    return isRecord(defaults) ? { ...rest, defaults: normalizeDefaults(rootPath, defaults, stored.createdAt) } : rest;
  } catch {
    notePassedOverFile(configPath(rootPath));
    return null;
  }
}

export function saveWorkspaceConfig(rootPath: string, config: WorkspaceConfig): void {
  // Settings alone would pass for the workspace.
  requireWorkspacePresent(rootPath);
  const record = { ...config, updatedAt: Date.now() };
  const workingDirectory = config.defaults?.workingDirectory;
  if (workingDirectory)
    record.defaults = { ...config.defaults, workingDirectory: storePath(rootPath, workingDirectory) };
  writeJsonFile(placeToWrite(rootPath), record, isRecord);
}

/** Each workspace has settings from the start: they are no change to a repository, nor anything for it to clean up. */
function placeToWrite(rootPath: string): string {
  if (isValidWorkspace(rootPath) || !isInRepository(rootPath)) return configPath(rootPath);
  hideOwnSettings(rootPath);
  return join(rootPath, OWN_FOLDER, 'config.json');
}

/** A folder that is made for a workspace is hardly older. */
const MAKING_MS = 1000;

/**
 * Whoever opened a folder that stood there meant its files. Earlier versions did not write that down, and who wants no
 * folder has null in its place. A repository that is younger than its workspace was cloned, and its settings came after
 * it or with it.
 */
function wasOpened(rootPath: string, createdAt: number): boolean {
  if (dirname(rootPath) === DEFAULT_WORKSPACES_DIR) return false;
  const age = createdAt - statSync(rootPath).birthtimeMs;
  return age > MAKING_MS || (age < -MAKING_MS && isInRepository(rootPath));
}

const TEXT_FIELDS = ['model', 'workingDirectory', 'colorTheme', 'defaultLlmConnection'] as const;

/**
 * Settings handlers store null for "none", which stays as it is. People and agents edit the file too, and every new
 * chat begins with these: one source as a text in place of a list would keep all of them from opening.
 */
function normalizeDefaults(rootPath: string, stored: WorkspaceDefaults, createdAt: number): WorkspaceDefaults {
  const defaults = { ...stored };
  for (const field of TEXT_FIELDS) if (stored[field] && typeof stored[field] !== 'string') delete defaults[field];
  const { permissionMode, cyclablePermissionModes, thinkingLevel, enabledSourceSlugs } = stored;
  if (defaults.workingDirectory) defaults.workingDirectory = openPath(rootPath, defaults.workingDirectory);
  else if (defaults.workingDirectory === undefined && wasOpened(rootPath, createdAt))
    defaults.workingDirectory = rootPath;
  if (enabledSourceSlugs)
    defaults.enabledSourceSlugs = [enabledSourceSlugs].flat().filter((slug) => typeof slug === 'string');
  if (permissionMode) defaults.permissionMode = parsePermissionMode(String(permissionMode)) ?? undefined;
  if (cyclablePermissionModes) defaults.cyclablePermissionModes = normalizeCyclableModes(cyclablePermissionModes);
  if (thinkingLevel) defaults.thinkingLevel = normalizeThinkingLevel(thinkingLevel);
  return defaults;
}
