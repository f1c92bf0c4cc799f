/*
 * Checks that all three ways of listing a folder tell a folder, a file and a link apart where Node
 * calls every entry a link. Only Node's answers are faked: the things on the disk are real, so
 * `lstat` still sees what each one is.
 */
import { Dirent, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { listEntries, readEntries, walkEntries } from './entries.ts';

it.runIf(process.platform !== 'win32')('tells on Windows what OneDrive keeps from links', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velto-cloud-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'photos'));
  writeFileSync(join(folder, 'photos/cat.png'), '');
  symlinkSync('photos', join(folder, 'linked'));
  const kindOf = (entry: Dirent) => (['isDirectory', 'isFile', 'isSymbolicLink'] as const).find((is) => entry[is]());
  const kinds = (entries: Dirent[]) => Object.fromEntries(entries.map((entry) => [entry.name, kindOf(entry)]));

  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  // As Node lists there what bears a mark of any program's.
  vi.spyOn(Dirent.prototype, 'isSymbolicLink').mockReturnValue(true);
  // With all three answers faked, only the methods that `correct` puts on an entry itself can say
  // "isDirectory" or "isFile"; `linked` keeps the faked one.
  for (const kind of ['isDirectory', 'isFile'] as const) vi.spyOn(Dirent.prototype, kind).mockReturnValue(false);

  const expected = { photos: 'isDirectory', linked: 'isSymbolicLink' };
  expect(kinds(readEntries(folder))).toEqual(expected);
  expect(kinds(await listEntries(folder))).toEqual(expected);
  const all: Dirent[] = [];
  for await (const entry of walkEntries(folder)) all.push(entry);
  // The walk reaches `cat.png` only because the corrected entry for `photos` answers as a folder.
  expect(kinds(all)).toEqual({ ...expected, 'cat.png': 'isFile' });
});
