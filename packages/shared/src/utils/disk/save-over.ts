import { readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { EngineError, say } from '../../i18n/say.ts';
import { isRecord } from '../is-record.ts';
import { MergeConflict, mergeJson } from '../merge-json.ts';
import { atomicWriteFile, atomicWriteFileSync, followLink, safeJsonParse } from './files.ts';
import { withProcessLockSync } from './process-lock.ts';
import { requirePresentAbove } from './workspace-presence.ts';

/*
 * Another computer, or another process, may save the same file. Comparing and renaming are two steps, so a lock keeps
 * others out between them. On a busy disk the flush can take seconds, and nobody has to wait for that.
 */

/** What the text was made from: null for a file that was missing, undefined where nobody has looked. */
export type Origin = string | null | undefined;

/** Nothing was written: what lies there is somebody else's. */
export class SavedElsewhere extends EngineError {
  constructor(path: string) {
    super(say('engine.savedElsewhere', { path }));
  }
}

const LOCK = { abandonedAfterMs: 5000, patienceMs: 10_000, folderMustExist: true };

/** Named as temporary files are: lists of folders, watchers and bundles pass over it. */
function lockOf(path: string): string {
  const target = followLink(path);
  return join(dirname(target), `.${basename(target)}.0-000000000000.tmp`);
}

/** An empty place of the workspace's drive, or another workspace there, must not take what is saved. */
export function underFileLock<T>(path: string, work: () => T): T {
  requirePresentAbove(path);
  return withProcessLockSync(lockOf(path), LOCK, work);
}

/** What can't be read has nothing to be kept; the rename tells if it is in the way. */
const readNow = (path: string): string | null => attempt(() => readFileSync(path, 'utf8')) ?? null;

/** The text with what others have made of its origin meanwhile. */
function withOthers(path: string, text: string, origin: Origin, found: string | null): string {
  if (origin === undefined || found === null || found === origin || found === text) return text;
  const [base, ours, theirs] = [origin ?? '', text, found].map((one) => attempt(() => safeJsonParse(one)));
  const isJson = ours !== undefined && theirs !== undefined;
  // Words of two people can't be laid over each other; a list that was cut off over there is whole again with ours.
  if (ours === undefined || (origin === null && (!isJson || isOtherThing(ours, theirs))))
    throw new SavedElsewhere(path);
  if (!isJson) return text;
  try {
    return JSON.stringify(mergeJson(base, ours, theirs), null, 2) + (text.endsWith('\n') ? '\n' : '');
  } catch (error) {
    if (error instanceof MergeConflict) throw new SavedElsewhere(path);
    throw error;
  }
}

/** Two computers can give one name to new things at the same moment. */
const isOtherThing = (ours: unknown, theirs: unknown): boolean =>
  isRecord(ours) && isRecord(theirs) && ['id', 'createdAt'].some((name) => ours[name] !== theirs[name]);

export async function saveOver(path: string, text: string, origin: Origin): Promise<void> {
  for (let isSaved = false; !isSaved;) {
    const found = readNow(path);
    const onFlushed = (replace: () => void) =>
      underFileLock(path, () => {
        if (readNow(path) !== found) return;
        replace();
        isSaved = true;
      });
    await atomicWriteFile(path, withOthers(path, text, origin, found), { onFlushed });
  }
}

/** For whoever has had the file before them for a while: it is replaced only while it holds what they saw. */
export const saveInPlaceOf = (path: string, text: string, seen: string): Promise<void> =>
  atomicWriteFile(path, text, {
    onFlushed: (replace) =>
      underFileLock(path, () => {
        if ((readNow(path) ?? '') !== seen) throw new SavedElsewhere(path);
        replace();
      }),
  });

/** Answers what the file holds now. */
export function saveOverSync(path: string, text: string, origin: Origin): string {
  return underFileLock(path, () => {
    const merged = withOthers(path, text, origin, readNow(path));
    atomicWriteFileSync(path, merged);
    return merged;
  });
}
