/*
 * Checks the folder that `chooseFolders` answers on each platform, with a shell script in place of
 * the dialog program.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { chooseFolders } from './choose-folder.ts';

it.skipIf(process.platform === 'win32').each([
  ['darwin', 'osascript', '/Users/ada/My work/', '/Users/ada/My work'],
  ['darwin', 'osascript', '/', '/'],
  ['win32', 'powershell', 'C:\\', 'C:\\'],
  ['linux', 'zenity', '/home/ada/My work', '/home/ada/My work'],
] as const)('on %s %s answers "%s"', async (platform, program, answer, folder) => {
  const programs = mkdtempSync(join(tmpdir(), 'velto-choose-'));
  onTestFinished(() => rmSync(programs, { recursive: true }));
  // `echo` ends the path with a line break, which must not become a second, empty folder.
  writeFileSync(join(programs, program), `#!/bin/sh\necho '${answer}'\n`, { mode: 0o755 });
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  // The only entry, so that no real dialog is found.
  vi.stubEnv('PATH', programs);
  expect(await chooseFolders({ title: 'Open' })).toEqual([folder]);
});
