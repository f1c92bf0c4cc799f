import { existsSync, readFileSync, statSync } from 'node:fs';
import { join, sep } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { OWN_FOLDER } from '@velto/core/paths';
import { isRecord } from '../is-record.ts';
import { EngineError, type EngineText, say } from '../../i18n/say.ts';

interface Seen {
  folder: string | undefined;
  hasChats: boolean;
  /** From its settings. The one in the list of workspaces is another. */
  ids: string[];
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

const settingsOf = (root: string): string[] => ['', OWN_FOLDER].map((folder) => join(root, folder, 'config.json'));

/** A repository may have settings of this name, with an id of their own. */
const readIds = (root: string): string[] =>
  settingsOf(root).flatMap((path) => {
    // Reading a pipe of that name would hold up everything for good.
    const isFile = statSync(path, { throwIfNoEntry: false })?.isFile();
    const settings = isFile && attempt(() => JSON.parse(readFileSync(path, 'utf8')) as unknown);
    return isRecord(settings) && typeof settings.id === 'string' ? settings.id : [];
  });

export function noteWorkspaceFolder(root: string): void {
  const [folder, before] = [identityOf(root), seen.get(root)];
  const isKnown = before?.folder === folder && before?.ids.length;
  seen.set(root, { folder, hasChats: hasChats(root), ids: isKnown ? before.ids : readIds(root) });
}

/** By what was known of it, or the id of its settings, it is told from what may come to lie in its place. */
export const noteWorkspaceAway = (root: string, id?: string): void =>
  void seen.set(root, { hasChats: false, ids: id ? [id] : [], ...seen.get(root), folder: 'away' });

/** Before its user makes a new one in its place. */
export const forgetWorkspaceFolder = (root: string): void => void seen.delete(root);

/** As at a start; for tests, which use one path for many workspaces. */
export const forgetWorkspaceFolders = (): void => seen.clear();

/**
 * The workspace was here and has been moved, or its drive has gone. A folder that some save has made in its place
 * meanwhile is not the workspace, and neither is a fresh clone, which has no chats, or another workspace.
 */
export function isWorkspaceAway(root: string): boolean {
  const before = seen.get(root);
  if (!before || before.folder === identityOf(root)) return false;
  if (!settingsOf(root).some((path) => existsSync(path)) || (before.hasChats && !hasChats(root))) return true;
  const ids = readIds(root);
  return before.ids.length > 0 && ids.length > 0 && !ids.some((id) => before.ids.includes(id));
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

/** As `requireWorkspacePresent`, for who knows only the path of what lies in the workspace, or its own. */
export function requirePresentAbove(path: string): void {
  const root = workspaceAbove(path);
  if (root !== undefined) requireWorkspacePresent(root);
}

/** The innermost: a workspace can lie in another one. */
export const workspaceAbove = (path: string): string | undefined =>
  [...seen.keys()]
    .filter((root) => path === root || path.startsWith(root + sep))
    .toSorted((a, b) => b.length - a.length)[0];
