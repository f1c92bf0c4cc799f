import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { wouldRun } from './would-run.ts';

const folder = mkdtempSync(join(tmpdir(), 'velto-open-'));
afterAll(() => rmSync(folder, { recursive: true }));

it.each([
  ['notes.md', 0o644, 'linux', false],
  ['x.Desktop', 0o644, 'linux', true],
  ['tool', 0o755, 'darwin', true],
  ['page.shtm', 0o644, 'linux', true],
  ['report.pdf', 0o777, 'linux', false],
  ['report.py', 0o777, 'linux', true],
  ['index.js', 0o644, 'linux', false],
  ['index.js', 0o644, 'win32', true],
  ['setup.exe. ', 0o644, 'win32', true],
])('%j with mode %d on %s: %s', async (name, mode, platform, expected) => {
  // Windows keeps no such modes.
  if (process.platform === 'win32' && platform !== 'win32') return;
  writeFileSync(join(folder, name), '', { mode });
  expect(await wouldRun(join(folder, name), undefined, platform)).toBe(expected);
});

it.each([
  ['page.html', 'x.bin', true],
  ['page.html', 'PAGE.HTM', false],
  ['notes.md', 'latest', false],
])('%s behind a link %s: %s', async (file, link, expected) => {
  writeFileSync(join(folder, file), '');
  expect(await wouldRun(join(folder, file), link, 'linux')).toBe(expected);
});
