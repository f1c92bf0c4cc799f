/*
 * Reads, completes, checks and saves the status list of a workspace. Loading validates the file,
 * rewrites old colours and fills in what handwritten entries lack, and falls back to the defaults
 * when the file is absent or unusable. The other queries load the list anew at each call, so they
 * see the latest file and may restore missing icons on the way.
 */
import { existsSync } from 'node:fs';
import { migrateNodes } from '../colors/migration.ts';
import { debug } from '../utils/debug.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { mayRestoreFiles } from '../utils/disk/git-folder.ts';
import { isRecord } from '../utils/is-record.ts';
import { readName } from '../utils/read-name.ts';
import { trySaving } from '../utils/disk/json-store.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { isWorkspaceAway } from '../utils/disk/workspace-presence.ts';
import { placeOf } from '../workspaces/places.ts';
import { saveSettings, withOthers } from '../workspaces/settings-file.ts';
import { getDefaultStatusConfig, REQUIRED_FIXED_STATUS_IDS } from './defaults.ts';
import { ensureDefaultIconFiles } from './icons.ts';
import type { StatusCategory, StatusConfig, WorkspaceStatusConfig } from './types.ts';

export const STATUS_CONFIG_FILE = 'statuses/config.json';

/** Never throws: a file that can't be used reads as the default list and stays as it is. */
export function loadStatusConfig(workspaceRootPath: string): WorkspaceStatusConfig {
  // Comes before the list is read, so the icons are restored even where no status file exists.
  if (!isWorkspaceAway(workspaceRootPath) && mayRestoreFiles(workspaceRootPath))
    ensureDefaultIconFiles(workspaceRootPath);
  const path = placeOf(workspaceRootPath, STATUS_CONFIG_FILE);
  if (!existsSync(path)) return getDefaultStatusConfig();
  try {
    const config = withOthers(workspaceRootPath, STATUS_CONFIG_FILE, readJsonFileSync(path));
    if (!validateStatusConfig(config)) {
      console.warn('[loadStatusConfig] Invalid config: missing required fixed statuses, returning defaults');
      notePassedOverFile(path);
      return getDefaultStatusConfig();
    }
    if (migrateStatusColors(config)) {
      debug('[loadStatusConfig] Migrated old color format, writing back');
      // Saves before the list is completed, so that filled-in labels and orders stay out of the
      // user's file. If the write fails, the migrated list is still returned.
      trySaving(() => saveStatusConfig(workspaceRootPath, config));
    }
    return { ...config, statuses: completeStatuses(config.statuses) };
  } catch (error) {
    console.error('[loadStatusConfig] Failed to parse config:', error);
    notePassedOverFile(path);
    return getDefaultStatusConfig();
  }
}

const hasId = ({ id }: StatusConfig) => typeof id === 'string';

/** People add statuses by hand. Sorting by nothing would shuffle the others too, and menus search the labels. */
function completeStatuses(statuses: StatusConfig[]): StatusConfig[] {
  // Entries without an id go first, so the index counts only those that remain: a sixth one
  // without an order gets 5.
  return statuses.filter(hasId).map((status, index) => ({
    ...status,
    id: status.id.toWellFormed(),
    label: readName(status.label, status.id),
    category: status.category === 'closed' ? 'closed' : 'open',
    order: Number.isFinite(status.order) ? status.order : index,
  }));
}

/**
 * Stricter than loading, which accepts a list with an entry that has no id and leaves that entry
 * out. Here such an entry makes the whole stored file unsound.
 */
const isSound = (stored: unknown) => validateStatusConfig(stored) && stored.statuses.every(hasId);

export function saveStatusConfig(workspaceRootPath: string, config: WorkspaceStatusConfig): void {
  try {
    saveSettings(workspaceRootPath, STATUS_CONFIG_FILE, JSON.stringify(config, null, 2), isSound);
  } catch (error) {
    console.error('[saveStatusConfig] Failed to save config:', error);
    // Passed on so that a change does not look saved when it was not.
    throw error;
  }
}

export function listStatuses(workspaceRootPath: string): StatusConfig[] {
  // The sort is stable: statuses that share an order, as a partial reorder can cause, keep their
  // sequence in the file.
  return loadStatusConfig(workspaceRootPath).statuses.toSorted((a, b) => a.order - b.order);
}

export function isValidStatusId(workspaceRootPath: string, statusId: string): boolean {
  // Works because loading gives each status a category, so undefined can only mean that the id is
  // absent.
  return getStatusCategory(workspaceRootPath, statusId) !== undefined;
}

/** Undefined for an id that the list does not hold. */
export function getStatusCategory(workspaceRootPath: string, statusId: string): StatusCategory | undefined {
  return loadStatusConfig(workspaceRootPath).statuses.find((status) => status.id === statusId)?.category;
}

/** The status to use for a session whose stored one may have been deleted. */
export function validateSessionStatus(workspaceRootPath: string, sessionStatus?: string | null): string {
  // Null, undefined and an empty string end here, without reading the list or warning.
  if (!sessionStatus) return 'todo';
  if (isValidStatusId(workspaceRootPath, sessionStatus)) return sessionStatus;
  console.warn(
    `[validateSessionStatus] Invalid status '${sessionStatus}' for workspace, falling back to 'todo'. The status may have been deleted.`,
  );
  return 'todo';
}

export function validateStatusConfig(config: unknown): config is WorkspaceStatusConfig {
  if (!isRecord(config) || !Array.isArray(config.statuses)) return false;
  const statuses: unknown[] = config.statuses;
  // Must come before the ids are read, since a null entry would throw there.
  if (!statuses.every(isRecord)) return false;
  // Only the presence of the required ids counts. Missing labels or orders pass, and loading fills
  // them in.
  return REQUIRED_FIXED_STATUS_IDS.every((id) => statuses.some((status) => status.id === id));
}

/** Migrates in place; true when a colour changed. */
export function migrateStatusColors(config: WorkspaceStatusConfig): boolean {
  return migrateNodes(config.statuses);
}
