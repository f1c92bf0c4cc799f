/*
 * Checks that a failed making removes a folder that it made itself but leaves one that was there
 * before, both for a plain rejection and for one handed to `noteWrite`.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it } from 'vitest';
import { noteWrite } from './awaited-writes.ts';
import { saveTextFile } from './file-queue.ts';
import { makeFolder } from './make-folder.ts';
import { wholeOrNot } from './whole-or-not.ts';

const full = new Error('no space left');

it.each([
  ['at once', () => Promise.reject(full)],
  ['when the answer waits for the disk', () => noteWrite(Promise.reject(full))],
])(
  'leaves nothing of a thing whose second part is refused %s, and all of one that was there',
  async (_when, refuse) => {
    const folder = join(freshConfigFolder(), 'thing');
    const make = () => {
      makeFolder(folder);
      saveTextFile(join(folder, 'first'), 'text');
      return refuse();
    };
    await expect(wholeOrNot(folder, make)).rejects.toThrow(full);
    expect(existsSync(folder)).toBe(false);
    // Now the folder exists before the call, so the same failure must leave it, along with the
    // file saved before the refusal.
    mkdirSync(folder);
    await expect(wholeOrNot(folder, make)).rejects.toThrow(full);
    expect(readdirSync(folder)).toEqual(['first']);
  },
);
