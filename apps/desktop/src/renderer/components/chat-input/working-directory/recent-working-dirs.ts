/*
 * Keeps a list of recent folders for each workspace in storage. Adding and removing read the list,
 * compute a new one with a pure function, write it back and return what was written, so that a
 * caller can put it straight into its state. Reading and writing both normalize.
 */
import { get, KEYS, set } from '../../../lib/storage.ts';

export const MAX_RECENT_WORKING_DIRS = 25;

/**
 * A set keeps the first of equal entries, so a path put in front wins over its older place: `b, a,
 * b` becomes `b, a`. The cut comes last, so blanks and repeats take up no room.
 */
export const normalizeRecentWorkingDirs = (paths: readonly string[], maxEntries = MAX_RECENT_WORKING_DIRS): string[] =>
  [...new Set(paths.map((path) => path.trim()).filter(Boolean))].slice(0, maxEntries);

/**
 * A blank path gives back an unchanged copy.
 */
export const addPathToRecentWorkingDirs = (
  recentDirs: readonly string[],
  path: string,
  maxEntries = MAX_RECENT_WORKING_DIRS,
): string[] => (path.trim() ? normalizeRecentWorkingDirs([path, ...recentDirs], maxEntries) : [...recentDirs]);

/**
 * Stored entries are trimmed, so the path has to be trimmed to match one.
 */
export const removePathFromRecentWorkingDirs = (recentDirs: readonly string[], path: string): string[] =>
  recentDirs.filter((entry) => entry !== path.trim());

/** The folders that agents of a workspace worked in, the latest first. */
export function getRecentWorkingDirs(workspaceId?: string): string[] {
  // What is stored may have any shape: anything but an array counts as empty, and entries that are
  // no strings are dropped.
  const stored = get<unknown>(KEYS.recentWorkingDirs, [], workspaceId);
  const paths = Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : [];
  return normalizeRecentWorkingDirs(paths);
}

export function setRecentWorkingDirs(paths: readonly string[], workspaceId?: string): string[] {
  const directories = normalizeRecentWorkingDirs(paths);
  set(KEYS.recentWorkingDirs, directories, workspaceId);
  return directories;
}

export const addRecentWorkingDir = (path: string, workspaceId?: string): string[] =>
  setRecentWorkingDirs(addPathToRecentWorkingDirs(getRecentWorkingDirs(workspaceId), path), workspaceId);

export const removeRecentWorkingDir = (path: string, workspaceId?: string): string[] =>
  setRecentWorkingDirs(removePathFromRecentWorkingDirs(getRecentWorkingDirs(workspaceId), path), workspaceId);
