/*
 * Checks the anchor stores on real files in a temporary session folder: that saves begun together
 * are all kept, that broken entries are dropped when read, and that a write never creates a
 * missing session folder.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { claudeTurnAnchors, piTurnAnchors } from './turn-anchors.ts';

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'velto-anchors-'))));
afterEach(() => rmSync(folder, { recursive: true }));

it('loses none of many anchors that are saved at once, and copies only those asked for', async () => {
  // None is awaited; load waits for the changes already begun in this folder, so it must see all
  // twenty.
  for (let index = 0; index < 20; index++) void piTurnAnchors.save(folder, `m${index}`, `e${index}`);
  expect(Object.keys((await piTurnAnchors.load(folder)).anchors)).toHaveLength(20);
  const branch = join(folder, 'branch');
  mkdirSync(branch);
  // With nothing to copy, not even the `meta` folder is made.
  await piTurnAnchors.copyForBranch(folder, branch, ['other']);
  expect(existsSync(join(branch, 'meta'))).toBe(false);
  await piTurnAnchors.copyForBranch(folder, branch, ['m1', 'other']);
  expect((await piTurnAnchors.load(branch)).anchors).toEqual({ m1: 'e1' });
});

it('keeps only well-formed entries', async () => {
  const good = { sdkSessionId: 's', sdkMessageUuid: 'u' };
  // Only the first survives, without its extra field: the second lacks an id, and the third has
  // one that starts with a hyphen.
  const anchors = { a: { ...good, more: 1 }, b: { sdkSessionId: 's' }, c: { ...good, sdkSessionId: '--flag' } };
  mkdirSync(join(folder, 'meta'));
  // The version in the file is not looked at; load reports its own.
  writeFileSync(join(folder, 'meta/claude-anchors.json'), JSON.stringify({ version: 9, anchors }));
  writeFileSync(join(folder, 'meta/pi-anchors.json'), '{"anch');
  expect(await claudeTurnAnchors.load(folder)).toEqual({ version: 1, anchors: { a: good } });
  expect((await piTurnAnchors.load(folder)).anchors).toEqual({});
});

it('does not bring a deleted session back', async () => {
  await expect(piTurnAnchors.save(join(folder, 'gone'), 'm', 'e')).rejects.toThrow('ENOENT');
});
