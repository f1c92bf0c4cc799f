/*
 * Checks that the search made in advance and the direct one agree, and that the first leaves its
 * result in the cache for the second.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { findAllProjectContextFiles, invalidateContextFileCache, prepareProjectContextFiles } from './context-files.ts';

test('what is looked for while others are served is what a call finds by itself, and is there for it', async () => {
  const root = mkdtempSync(join(tmpdir(), 'velto-context-'));
  // A hundred folders on one level are more than the 32 that are listed at once, so the search
  // needs several rounds.
  const folders = Array.from({ length: 100 }, (_, n) => `packages/p${n}/src/a.ts`);
  for (const path of [
    'b/c/CLAUDE.md',
    'AGENTS.md',
    'a/Agents.md',
    'node_modules/x/AGENTS.md',
    '.x/AGENTS.md',
    ...folders,
  ]) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), '');
  }
  const found = ['AGENTS.md', 'a/Agents.md', 'b/c/CLAUDE.md'];
  expect(findAllProjectContextFiles(root)).toEqual(found);
  invalidateContextFileCache(root);
  await Promise.all([prepareProjectContextFiles(root), prepareProjectContextFiles(root)]);
  // With the folder gone, the right answer can only come from the cache.
  rmSync(root, { recursive: true });
  expect(findAllProjectContextFiles(root)).toEqual(found);

  // Now nothing is cached and the root can't be read: the preparation still resolves, and the list
  // is empty.
  invalidateContextFileCache(root);
  await prepareProjectContextFiles(root);
  expect(findAllProjectContextFiles(root)).toEqual([]);
});
