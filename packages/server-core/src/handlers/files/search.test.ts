/*
 * Runs FileSearches on a small real folder tree, made anew for each test, to check replacement,
 * the time limit and Unicode forms.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { FileSearches } from './search.ts';

const logger = { info() {}, warn() {}, error() {}, debug() {} };
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-search-'));
  mkdirSync(join(folder, 'a/b'), { recursive: true });
  for (const path of ['note-near', 'a/b/note-far']) writeFileSync(join(folder, path), '');
});
afterEach(() => rmSync(folder, { recursive: true }));

it("ends a client's search with its next one, and nobody else's", async () => {
  const searches = new FileSearches(logger);
  // All three start before any listing is done, so the third replaces the first, which stops after
  // the top folder, where nothing matches "far".
  const found = await Promise.all(['one', 'two', 'one'].map((client) => searches.run(client, folder, 'far')));
  expect(found.map((results) => results.length)).toEqual([0, 1, 1]);
});

it('answers with what it has when the time is over', async () => {
  // Even with no time at all the top folder is read, because the limit is asked only after a
  // round.
  const found = await new FileSearches(logger, 0).run('one', folder, 'note');
  expect(found.map(({ name }) => name)).toEqual(['note-near']);
});

it('finds a name that a Mac has written with its marks apart', async () => {
  writeFileSync(join(folder, 'Übersicht'.normalize('NFD')), '');
  expect(await new FileSearches(logger).run('one', folder, 'über'.normalize('NFC'))).toHaveLength(1);
});
