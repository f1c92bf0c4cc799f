import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { attempt } from '@velto/core/attempt';
import { getDefaultLabelConfig } from '../labels/defaults.ts';
import { getDefaultStatusConfig } from '../statuses/defaults.ts';
import { isAwaited, noteWrite, untilWritten } from '../utils/disk/awaited-writes.ts';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { readTextFile, safeJsonParse } from '../utils/disk/files.ts';
import { keepUnreadableCopy } from '../utils/disk/json-store.ts';
import { getLastSound } from '../utils/disk/last-sound.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { holdsNothing, readForChange } from '../utils/disk/read-for-change.ts';
import { finishBeforeEnd } from '../utils/disk/unfinished-work.ts';
import { readFollowedFile } from '../utils/disk/watched-files.ts';
import { requireWorkspacePresent } from '../utils/disk/workspace-presence.ts';
import { joinJson, keepMembers, keysIn, textsIn } from '../utils/join-json.ts';
import { getDefaultViews } from '../views/defaults.ts';
import { isInRepository, makeWay } from './branches.ts';
import { placeOf, placesOf, type WorkspaceFile } from './places.ts';

/*
 * The lists that people define in a workspace. In a repository there can be two files of one: somebody has made labels
 * while those of another branch were away, and now both are here. Then readers find what both say, and git sees no
 * change until the user makes one.
 */

const SHIPPED: Partial<Record<WorkspaceFile, () => unknown>> = {
  'labels/config.json': getDefaultLabelConfig,
  'statuses/config.json': getDefaultStatusConfig,
  'views.json': getDefaultViews,
};

/** Each list begins with these. One that the user has removed here must not come back from there. */
const shippedTexts = (name: WorkspaceFile) => new Set(textsIn(SHIPPED[name]?.()));

function readOther(path: string): unknown {
  const stored = attempt(() => safeJsonParse(readFollowedFile(path) ?? 'null'));
  if (stored === undefined) notePassedOverFile(path);
  return stored;
}

/** What the file's first place holds, and what only the others do. */
export function withOthers<T>(root: string, name: WorkspaceFile, first: T): T {
  const [, ...others] = placesOf(root, name);
  if (others.length === 0) return first;
  const shipped = shippedTexts(name);
  const lists = others.map((path) => keepMembers(readOther(path), (member) => !shipped.has(JSON.stringify(member))));
  return lists.reduce(joinJson, first) as T;
}

/** What the file holds before it is changed; undefined when there is nothing in it. Throws for one that can't be used. */
export function readToChange<T>(
  root: string,
  name: WorkspaceFile,
  isUsable: (stored: unknown) => stored is T,
): T | undefined {
  const path = placeOf(root, name);
  return withOthers(root, name, holdsNothing(path) ? heldInstead(path, isUsable) : readForChange(path, isUsable));
}

/** What is acted by while the file is empty, as a power cut leaves it, must not end with the next change. */
function heldInstead<T>(path: string, isUsable: (stored: unknown) => stored is T): T | undefined {
  const isCleared = attempt(() => safeJsonParse(readTextFile(path) ?? '{}')) !== undefined;
  const last = isCleared ? undefined : getLastSound(path);
  return isUsable(last) ? last : undefined;
}

/** The text holds all that the reader has found. A file that `isSound` refuses is kept as a copy. */
export function saveSettings(
  root: string,
  name: WorkspaceFile,
  text: string,
  isSound?: (stored: unknown) => boolean,
): void {
  // Their folder is the workspace's own, and must not be made for them.
  requireWorkspacePresent(root);
  const path = placeOf(root, name);
  const [, ...others] = placesOf(root, name);
  const isNew = readTextFile(path) === undefined;
  makeFolder(dirname(path));
  if (isSound && !holdsNothing(path)) keepUnreadableCopy(path, isSound);
  if (isNew && isInRepository(root)) saveNew(root, name, path, text);
  else saveTextFile(path, text);
  if (others.length > 0) forgetRemoved(others, text, shippedTexts(name));
}

/** On a network drive, git can take its time. */
const LONGEST_WAIT_MS = 5000;

/** The answer waits for git as well, since people may change the branch right after it. */
function saveNew(root: string, name: WorkspaceFile, path: string, text: string): void {
  const save = () => saveTextFile(path, text);
  const saved = Promise.resolve(isAwaited() ? untilWritten(save) : save());
  noteWrite(saved);
  const isOutOfTheWay = finishBeforeEnd(saved.then(() => makeWay(root, name, path)));
  noteWrite(Promise.race([isOutOfTheWay, wait(LONGEST_WAIT_MS, undefined, { ref: false })]));
}

/** What the user has removed would come back from the other places. */
function forgetRemoved(others: readonly string[], text: string, shipped: ReadonlySet<string>): void {
  const kept = keysIn(safeJsonParse(text));
  for (const path of others) {
    const stored = readOther(path);
    const left = keepMembers(stored, (member, key) => kept.has(key) || shipped.has(JSON.stringify(member)));
    if (JSON.stringify(left) !== JSON.stringify(stored)) saveTextFile(path, JSON.stringify(left, null, 2));
  }
}
