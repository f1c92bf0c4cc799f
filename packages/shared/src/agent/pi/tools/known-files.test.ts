/*
 * Checks on a real file that the model's own overlapping edits renew what it knows, while a
 * foreign change between them does not.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeSessionFixture } from '../../pre-tool-use/fixture.ts';
import { KnownFiles } from './known-files.ts';

test('a file stays known after several edits at once, but not after one that found the text of somebody else', () => {
  const path = join(makeSessionFixture().root, 'notes.txt');
  const files = new KnownFiles();
  writeFileSync(path, 'a');
  files.noteRead(path);
  // Both edits begin before either ends, so the first end must leave the mark for the second.
  for (let edit = 0; edit < 2; edit++) files.noteChange(path);
  for (const text of ['ab', 'abc']) {
    writeFileSync(path, text);
    files.noteChanged(path);
  }
  expect(files.isKnown(path)).toBe(true);
  writeFileSync(path, 'by somebody else');
  // The text on disk no longer has the stamp of "abc", so this takes the mark away and the end
  // below renews nothing.
  files.noteChange(path);
  writeFileSync(path, 'by somebody else and the model');
  files.noteChanged(path);
  expect(files.isKnown(path)).toBe(false);
});
