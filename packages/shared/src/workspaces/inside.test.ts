/*
 * Checks that a folder stored for one workspace opens again in that workspace and in a copy with
 * the same id, and that paths stored without the mark are led there too. Both folders get a
 * config.json with the id ws_shop before each test.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it } from 'vitest';
import { expandPath } from '../utils/paths.ts';
import { noteEarlierPlaces, openPath, storePath } from './inside.ts';

const at = (...names: string[]) => join(homedir(), '.velto/inside', ...names);
const [shop, copy] = [at('shop'), at('copy')];

beforeEach(() => {
  freshConfigFolder();
  for (const folder of [shop, copy]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'config.json'), '{"id":"ws_shop"}');
  }
});

// The last two lie outside the workspace and must stay as they are: "shopping" merely begins with
// the letters of "shop".
it.each([
  [shop, copy],
  [join(shop, 'docs/old'), join(copy, 'docs/old')],
  [at('shopping'), at('shopping')],
  [homedir(), homedir()],
])('%s is %s in a copy of the workspace, and where it was for an earlier version', (path, inCopy) => {
  // For docs/old in the shop, this ends in "shop/./docs/old".
  const stored = storePath(shop, path);
  expect([openPath(shop, stored), openPath(copy, stored), expandPath(stored)]).toEqual([path, inCopy, path]);
  // As earlier versions have stored it.
  expect(openPath(copy, path)).toBe(inCopy);
});

it('finds what was stored before the workspace was moved, and what somebody wrote without a beginning', () => {
  noteEarlierPlaces(shop, [at('gone')]);
  expect([at('gone/docs'), 'docs', '.'].map((stored) => openPath(shop, stored))).toEqual([
    join(shop, 'docs'),
    join(shop, 'docs'),
    shop,
  ]);
  // The places live in a map of the module, which outlasts the test.
  noteEarlierPlaces(shop);
});
