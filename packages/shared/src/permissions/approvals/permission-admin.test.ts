/*
 * Runs the wrapped line in a real bash, where small scripts take the place of the Mac's programs,
 * and reads back what the dialog program was given. Scripts and record lie in one temporary folder
 * that the tests share, so each run overwrites the record of the one before. The recognition of
 * commands is tested without running any.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { isAdminCommand, wrapForMacAdminPrompt } from './permission-admin.ts';

const folder = mkdtempSync(join(tmpdir(), 'velto-admin-'));
afterAll(() => rmSync(folder, { recursive: true }));

const PROGRAMS = {
  osascript: `printf '%s\\n' "$@" > "${folder}/called"`,
  // As Homebrew does through sudo.
  brew: '"$SUDO_ASKPASS"',
};

/** Runs the line with stand-ins for the programs of a Mac; gives what the dialog program was called with. */
function run(line: string): string {
  for (const [name, script] of Object.entries(PROGRAMS)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  // The folder comes first in PATH, so its "osascript" and "brew" are found before real ones.
  // Nothing else of the test's own environment is passed on.
  const env = { PATH: `${folder}:/usr/bin:/bin`, HOME: folder, TMPDIR: folder };
  // Throws if the line fails or takes over ten seconds, so an old record is not read in its place.
  execFileSync('bash', ['-c', line], { env, stdio: 'ignore', timeout: 10_000 });
  return readFileSync(join(folder, 'called'), 'utf8').trimEnd();
}

it('hands the approved command over unchanged, whatever its path holds', () => {
  const command = `installer -pkg "/tmp/it's \\"my\\" app.pkg" -target /`;
  const script = run(wrapForMacAdminPrompt(command)).replace('-e\n', '');
  const quoted = /^do shell script (".*") with administrator privileges$/.exec(script)?.[1];
  // AppleScript escapes quotes and backslashes in a text as JSON does.
  expect(JSON.parse(quoted!)).toBe(command);
});

it('leaves Homebrew to its user and only answers its question for a password', () => {
  const line = wrapForMacAdminPrompt('brew install --cask it-is');
  expect(line).toContain('&& SUDO_ASKPASS="$askpass" brew install --cask it-is;');
  expect(run(line)).toContain('display dialog "Password for: brew install --cask it-is"');
});

// Most refused rows add a second command, a substitution or a redirection to an accepted form; the
// last lacks "--cask".
it.each([
  ['BREW install --cask Firefox', true],
  ['brew upgrade --cask firefox', true],
  ['installer -pkg /tmp/a.pkg -target /', true],
  ['brew install --cask x; other', false],
  ['brew install --cask x\nother', false],
  ['brew install --cask $(other)', false],
  ['brew install --cask x > /etc/hosts', false],
  ['echo && brew install --cask x', false],
  ['brew install firefox', false],
])('knows %j as one of an administrator: %s', (command, isOne) => {
  expect(isAdminCommand(command)).toBe(isOne);
});
