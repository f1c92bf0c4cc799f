/*
 * Stores the pictures of a session as numbered files in its `shots` folder and lists them again. A
 * save takes the next free number, writes the file and then removes the oldest beyond the limit.
 * File names carry the order, so sorting by name is sorting by age.
 */
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import type { SessionScreenshot } from '../protocol/sessions/files.ts';
import { debug } from '../utils/debug.ts';
import { requireWorkspacePresent } from '../utils/disk/workspace-presence.ts';
import { getSessionPath } from './paths.ts';

const MAX_SHOTS = 40;

/** Returns the path of the shot, or null: a picture that can't be stored must not fail the agent's step. */
export function saveSessionScreenshot(
  root: string,
  sessionId: string,
  image: Uint8Array,
  format: 'png' | 'jpeg' = 'png',
): string | null {
  const folder = getShotsPath(root, sessionId);
  try {
    // Must come before the recursive mkdir, which would otherwise create the folders of an absent
    // workspace anew.
    requireWorkspacePresent(root);
    mkdirSync(folder, { recursive: true });
    // Padding to six digits makes the order of names that of numbers: 000009 sorts before 000010.
    const name = `${String(nextNumber(folder)).padStart(6, '0')}.${format === 'jpeg' ? 'jpg' : 'png'}`;
    writeFileSync(join(folder, name), image);
    pruneOldShots(folder);
    return join(folder, name);
  } catch (error) {
    debug('[screenshots] Failed to save a shot:', error);
    return null;
  }
}

/** Oldest first. */
export function listSessionScreenshots(root: string, sessionId: string): SessionScreenshot[] {
  const folder = getShotsPath(root, sessionId);
  return listShotNames(folder).flatMap((filename) => {
    const path = join(folder, filename);
    // A shot may be pruned after the folder was read; it is then left out.
    const stats = statSync(path, { throwIfNoEntry: false });
    return stats ? [{ path, filename, takenAt: stats.mtimeMs }] : [];
  });
}

export function pruneOldShots(folder: string): void {
  // With 42 names this yields the first two; with 40 or fewer it yields none.
  for (const name of listShotNames(folder).slice(0, -MAX_SHOTS)) {
    // Caught for each file, so one that can't be removed neither keeps the others nor fails the
    // save.
    try {
      rmSync(join(folder, name));
    } catch (error) {
      debug('[screenshots] Failed to remove an old shot:', error);
    }
  }
}

function getShotsPath(root: string, sessionId: string): string {
  return join(getSessionPath(root, sessionId), 'shots');
}

/** Every file counts that begins with digits, so that no number comes twice. */
function nextNumber(folder: string): number {
  const numbers = readdirSync(folder).map((name) => Number.parseInt(/^\d+/.exec(name)?.[0] ?? '-1', 10));
  // Names without leading digits count as -1, so an empty folder starts at 0. The highest number
  // decides, and gaps left by pruning are not filled.
  return Math.max(-1, ...numbers) + 1;
}

function listShotNames(folder: string): string[] {
  return attempt(
    () =>
      readdirSync(folder)
        .filter((name) => /\.(png|jpe?g)$/i.test(name))
        .toSorted(),
    [],
  );
}
