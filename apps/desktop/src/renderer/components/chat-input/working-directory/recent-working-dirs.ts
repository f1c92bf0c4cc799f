import { get, KEYS, set } from '../../../lib/storage.ts';

const MAX_ENTRIES = 25;

const store = (directories: string[], workspaceId?: string): string[] => {
  set(KEYS.recentWorkingDirs, directories, workspaceId);
  return directories;
};

/** The folders that agents of a workspace worked in, the latest first. */
export function getRecentWorkingDirs(workspaceId?: string): string[] {
  const stored = get<unknown>(KEYS.recentWorkingDirs, [], workspaceId);
  return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : [];
}

export function addRecentWorkingDir(path: string, workspaceId?: string): string[] {
  const known = getRecentWorkingDirs(workspaceId);
  if (!path.trim()) return known;
  return store([path, ...known.filter((entry) => entry !== path)].slice(0, MAX_ENTRIES), workspaceId);
}

export const removeRecentWorkingDir = (path: string, workspaceId?: string): string[] =>
  store(
    getRecentWorkingDirs(workspaceId).filter((entry) => entry !== path),
    workspaceId,
  );
