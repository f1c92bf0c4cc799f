import fs, { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { folderWithLinks } from './folder-with-links.ts';

it.runIf(process.platform !== 'win32').each([
  ['with links', undefined, false],
  ['that is full', 'ENOSPC', false],
  ['without links', 'EPERM', true],
])('on a drive %s, the lock and the profiles lie elsewhere: %s %s', (_kind, code, isElsewhere) => {
  const folder = mkdtempSync(join(tmpdir(), 'velto-links-'));
  const link = vi.spyOn(fs, 'symlinkSync');
  if (code)
    link.mockImplementation(() => {
      throw Object.assign(new Error(code), { code });
    });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
    rmSync(folder, { recursive: true });
  });
  const found = folderWithLinks(folder);
  expect([link.mock.calls.length, readdirSync(folder)]).toEqual([1, []]);
  expect(isElsewhere ? dirname(found) : found).toBe(isElsewhere ? join(homedir(), '.velto/browser') : folder);
});
