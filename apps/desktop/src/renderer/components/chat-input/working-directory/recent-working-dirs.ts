import { get, KEYS, set } from '../../../lib/storage.ts';

const MAX_ENTRIES = 25;

const normalize = (paths: string[]): string[] =>
  [...new Set(paths.map((path) => path.trim()).filter(Boolean))].slice(0, MAX_ENTRIES);

const store = (directories: string[], workspaceId?: string): string[] => {
  set(KEYS.recentWorkingDirs, directories, workspaceId);
  return directories;
};

/** The folders that agents of a workspace worked in, the latest first. */
export function getRecentWorkingDirs(workspaceId?: string): string[] {
  const stored = get<unknown>(KEYS.recentWorkingDirs, [], workspaceId);
  const paths = Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : [];
  return normalize(paths);
}

export function addRecentWorkingDir(path: string, workspaceId?: string): string[] {
  return store(normalize([path, ...getRecentWorkingDirs(workspaceId)]), workspaceId);
}

export const removeRecentWorkingDir = (path: string, workspaceId?: string): string[] =>
  store(
    getRecentWorkingDirs(workspaceId).filter((entry) => entry !== path.trim()),
    workspaceId,
  );
