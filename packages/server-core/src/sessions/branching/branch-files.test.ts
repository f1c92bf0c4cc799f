/*
 * Runs `takeFilesAlong` on real files in a temporary folder that is new for each test, then
 * compares both the rewritten messages and what lies on disk.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { StoredMessage } from '@velto/shared/sessions/types';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { takeFilesAlong } from './branch-files.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'branch-files-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

it('copies every file that stands somewhere in a text, and leaves mentions of others as they are', async () => {
  const [parent, branch] = [join(root, 'parent'), join(root, 'branch')];
  for (const name of ['data/a.csv', 'data/a.csv.bak', 'data/deep/b c.txt', 'plans/unnamed.md']) {
    mkdirSync(dirname(join(parent, name)), { recursive: true });
    writeFileSync(join(parent, name), name);
  }
  // The first text names files that exist, one name being the beginning of another. The second
  // must stay untouched: a bare folder, a file that is gone, and a neighbour whose name merely
  // begins with the parent's.
  const texts = (folder: string) => [
    `diff ${folder}/data/a.csv ${folder}/data/a.csv.bak; cat "${folder}/data/deep/b c.txt".`,
    `ls ${parent}/data ${parent}/data/gone.txt ${parent}-2/data/a.csv`,
  ];
  const messageOf = ([command, content]: string[]) =>
    ({ id: 'm', type: 'tool', content, toolInput: { command } }) as unknown as StoredMessage;

  expect(await takeFilesAlong([messageOf(texts(parent))], parent, branch)).toEqual([messageOf(texts(branch))]);
  // No text names `plans/unnamed.md`, so it is not copied.
  expect(readdirSync(branch, { recursive: true }).toSorted()).toEqual(
    ['data', 'data/a.csv', 'data/a.csv.bak', 'data/deep', 'data/deep/b c.txt'].map((path) => join(path)),
  );
});
