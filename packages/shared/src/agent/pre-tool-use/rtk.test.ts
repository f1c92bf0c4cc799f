/*
 * Exercises the rtk helpers against small shell scripts instead of a real rtk. Every test gets its
 * own temporary folder at the front of PATH and writes a script called `rtk` into it. The rewrite
 * tests pass that script's path in directly, while the status tests let the lookup find it on
 * PATH. The looked-up status outlives a single call, so it is dropped after each test.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getRtkGain, getRtkStatus, meetsMinVersion, resetRtkPathCache, rewriteBashWithRtk } from './rtk.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-rtk-'));
  vi.stubEnv('PATH', [folder, process.env.PATH].join(delimiter));
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  resetRtkPathCache();
});

function install(script: string): string {
  const path = join(folder, 'rtk');
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

/** With more time than a busy machine can need. */
const rewrite = (path: string, command: string, exclude: string[] = [], time = 20_000) => {
  const notes: string[] = [];
  const note = (text: string) => notes.push(text);
  const { input } = rewriteBashWithRtk('Bash', { command, timeout: 5 }, path, exclude, note, time);
  return [input.command, notes.join()];
};

// The scripts see `rewrite` as `$1` and the whole command as `$2`. Exit code 3 is accepted, exit
// code 1 is refused although there is output, and output that equals the command once trimmed
// counts as no change, so no note is sent.
it.each([
  ['echo "rtk $2"; exit 3', 'rtk git status', '[rtk] "git status" → "rtk git status"'],
  ['echo "rtk $2"; exit 1', 'git status', ''],
  ['echo " $2 "', 'git status', ''],
])('takes the answer of %j', (script, command, note) => {
  expect(rewrite(install(script), 'git status')).toEqual([command, note]);
});

it('does not wait for an rtk that hangs', () => {
  const [command, note] = rewrite(install('sleep 60'), 'git status', [], 200);
  expect(command).toBe('git status');
  expect(note).toContain('[rtk] spawn failed');
});

it('leaves out the commands that it is told to', () => {
  const path = install('echo changed');
  expect(rewrite(path, 'git status', ['git'])[0]).toBe('git status');
  // Only the first word is compared with the list, and here that is `sudo`.
  expect(rewrite(path, 'sudo git status', ['git'])[0]).toBe('changed');
});

it('uses no rtk that is too old', () => {
  // The parts are compared as numbers, so 0.100.2 is newer than 0.23.0. "rtk 0.23" fails because
  // it has no third part.
  const versions = ['rtk 0.23.0', '0.100.2', '1.0.0', 'rtk 0.22.9', 'rtk 0.23'];
  expect(versions.map(meetsMinVersion)).toEqual([true, true, true, false, false]);
  install('echo rtk 0.22.9');
  expect(getRtkStatus({ refresh: true })).toEqual({ path: null, version: 'rtk 0.22.9' });
  expect(getRtkGain()).toBeNull();
});

it('reads what was saved', () => {
  install(`[ "$1" = gain ] && echo '{"summary": {"total_commands": 12}}' || echo rtk 0.30.1`);
  expect(getRtkStatus({ refresh: true }).version).toBe('rtk 0.30.1');
  expect(getRtkGain()).toMatchObject({ totalCommands: 12, totalSaved: 0, avgTimeMs: 0 });
});
