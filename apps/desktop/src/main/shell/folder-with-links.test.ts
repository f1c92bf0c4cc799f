import fs, { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { folderWithLinks } from './folder-with-links.ts';

it.runIf(process.platform !== 'win32').each([
  ['with links', undefined, 'its own folder'],
  ['that is full', 'ENOSPC', 'its own folder'],
  ['without links', 'EPERM', '.velto/browser'],
  ['without links, where ~/.velto leads too', 'EIO', '.velto-browser'],
])('on a drive %s, the lock and the profiles lie well: %s %s', (kind, code, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'velto-links-'));
  const onDrive = [folder, ...(kind.includes('too') ? [join(homedir(), '.velto/')] : [])];
  const { symlinkSync } = fs;
  vi.spyOn(fs, 'symlinkSync').mockImplementation((target, path) => {
    if (code && onDrive.some((place) => `${path}`.startsWith(place))) throw Object.assign(new Error(code), { code });
    symlinkSync(target, path);
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
    rmSync(folder, { recursive: true });
  });
  const found = folderWithLinks(folder);
  expect([readdirSync(folder), readdirSync(found)]).toEqual([[], []]);
  expect(found === folder ? 'its own folder' : relative(homedir(), dirname(found))).toBe(expected);
});
