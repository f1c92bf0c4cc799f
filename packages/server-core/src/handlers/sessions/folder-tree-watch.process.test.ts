/*
 * Runs the folder watch on a real temporary folder and checks that it hears of changes at any
 * depth, through new, moved and removed folders, and on Linux that it doesn't spend a watch on
 * each file. `beforeEach` starts a watch that adds to `changes`; the tests alter the disk and
 * poll, since the events come later.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchFolderTree } from './folder-tree-watch.ts';

let folder: string;
let changes: string[];
let stop: () => void;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-watch-'));
  changes = [];
  mkdirSync(join(folder, 'data/old'), { recursive: true });
  for (let number = 0; number < 300; number++) writeFileSync(join(folder, `data/old/${number}`), '');
  stop = watchFolderTree(folder, (path) => changes.push(path), vi.fn());
});
afterEach(() => {
  stop();
  rmSync(folder, { recursive: true, force: true });
});

/** Writes until it is heard, since a folder is watched a moment after it is there. */
const hears = (path: string) =>
  expect
    .poll(() => {
      // Changes come as bare names on Linux and as paths elsewhere; `endsWith` below fits both.
      writeFileSync(join(folder, path), '');
      return changes.some((change) => path.endsWith(change));
    })
    .toBe(true);

it('hears of files at any depth, also in folders that came later or were moved', async () => {
  await hears('data/old/first');
  mkdirSync(join(folder, 'data/new/inner'), { recursive: true });
  await hears('data/new/inner/second');
  renameSync(join(folder, 'data/new'), join(folder, 'data/moved'));
  await hears('data/moved/inner/third');
});

it('hears of a folder also after an entry of the same name is gone', async () => {
  mkdirSync(join(folder, 'data/data'));
  await hears('data/data/first');
  rmSync(join(folder, 'data/data'), { recursive: true });
  // Waits until the removal is heard, so the next write tests the watch on the outer `data` after
  // it.
  await expect.poll(() => changes.at(-1)).toBe('data');
  await hears('data/second');
});

const countWatches = () =>
  readdirSync('/proc/self/fdinfo').reduce((count, name) => {
    // A descriptor can be closed between the listing and the read; it then adds nothing to the
    // count.
    try {
      return count + (readFileSync(`/proc/self/fdinfo/${name}`, 'utf8').match(/^inotify /gm)?.length ?? 0);
    } catch {
      return count;
    }
  }, 0);

it.runIf(process.platform === 'linux')('watches no file for itself', async () => {
  await hears('data/old/first');
  const before = countWatches();
  // `afterEach` stops the watch again, so stopping twice must do no harm.
  stop();
  // Others may end theirs meanwhile; one for each file would be 300.
  expect(before - countWatches()).toBeLessThan(100);
  expect(before).toBeGreaterThan(0);
});
