import { existsSync, statSync } from 'node:fs';
import { join, sep } from 'node:path';
import { OWN_FOLDER } from '@velto/core/paths';
import { EngineError, type EngineText, say } from '../../i18n/say.ts';

interface Seen {
  folder: string | undefined;
  hasChats: boolean;
}

/** What stood at each path when this process last found a workspace there. */
const seen = new Map<string, Seen>();

/** By the file that keeps them out of git, and itself: a repository may have a folder of this name. */
const hasChats = (root: string): boolean => existsSync(join(root, 'sessions', '.gitignore'));

function identityOf(root: string): string | undefined {
  try {
    const { dev, ino } = statSync(root, { bigint: true });
    return `${dev} ${ino}`;
  } catch {
    return undefined;
  }
}

export const noteWorkspaceFolder = (root: string): void =>
  void seen.set(root, { folder: identityOf(root), hasChats: hasChats(root) });

/** For one whose drive was away already when this process began. */
export const noteWorkspaceAway = (root: string): void => void seen.set(root, { folder: 'away', hasChats: false });

/** As at a start; for tests, which use one path for many workspaces. */
export const forgetWorkspaceFolders = (): void => seen.clear();

/**
 * The workspace was here and has been moved, or its drive has gone. A folder that some save has made in its place
 * meanwhile is not the workspace, and neither is a fresh clone, which has no chats.
 */
export function isWorkspaceAway(root: string): boolean {
  const before = seen.get(root);
  if (!before || before.folder === identityOf(root)) return false;
  const isWorkspace = ['', OWN_FOLDER].some((folder) => existsSync(join(root, folder, 'config.json')));
  return !isWorkspace || (before.hasChats && !hasChats(root));
}

export const describeAway = (root: string): EngineText => say('engine.folder.workspaceAway', { path: root });

/** Before a change: it would go into a folder that is made for it, and be gone when the real one is back. */
export function requireWorkspacePresent(root: string): void {
  if (isWorkspaceAway(root)) throw new EngineError(describeAway(root));
}

/** Before agents are set to work: whatever lies in the workspace's place now, such as a fresh clone, is not theirs. */
export function requirePlaceNotTaken(root: string): void {
  if (existsSync(root)) requireWorkspacePresent(root);
}

/** As `requireWorkspacePresent`, for who knows only the path of what lies in the workspace. */
export function requirePresentAbove(path: string): void {
  for (const root of seen.keys()) if (path.startsWith(root + sep)) requireWorkspacePresent(root);
}
