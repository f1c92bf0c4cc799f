/*
 * Checks how the default rules are installed, migrated and withdrawn, and how denials are
 * switched. The tests that call `start` work on real files: a temporary folder plays the bundled
 * assets, `ensureDefaultPermissions` runs in fresh modules, and the installed text is read back.
 * The tests for the switches pass literal rule sets to the functions of `permissions-edit.ts` and
 * compare what these return.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getAppPermissionsDir } from './permissions-paths.ts';
import { applyDeniedAllToggle, applyDeniedPatternToggle } from './permissions-edit.ts';
import type { PermissionsConfigFile } from './permissions-schema.ts';

const assets = mkdtempSync(join(tmpdir(), 'velto-assets-'));
/**
 * One pattern is plain text and one an object with a comment, as both forms have to be matched by
 * their text.
 */
const shipped: PermissionsConfigFile = {
  version: '2026-02-07',
  allowedBashPatterns: ['^ls$', { pattern: '^cat$', comment: 'new words' }],
  deniedBashPatterns: ['^never$'],
  blockedCommandHints: [{ command: 'rm', reason: 'No', whenNotMatching: '^x' }],
};

beforeEach(() => {
  // A `default.json` left by an earlier test would be migrated where the next one expects an
  // installation.
  rmSync(getAppPermissionsDir(), { recursive: true, force: true });
  mkdirSync(join(assets, 'resources/permissions'), { recursive: true });
  writeFileSync(join(assets, 'resources/permissions/default.json'), JSON.stringify(shipped));
});
afterEach(() => {
  rmSync(getAppPermissionsDir(), { recursive: true, force: true });
  rmSync(assets, { recursive: true, force: true });
});

/** It runs once in a process, so each start gets modules of its own. */
async function start(installed?: string): Promise<string> {
  const path = join(getAppPermissionsDir(), 'default.json');
  if (installed !== undefined) {
    mkdirSync(getAppPermissionsDir(), { recursive: true });
    writeFileSync(path, installed);
  }
  // Fresh modules have `hasRun` at false again. The assets root must be set in these same modules,
  // and before `ensureDefaultPermissions` looks for the shipped file.
  vi.resetModules();
  const { setBundledAssetsRoot } = await import('../../utils/paths.ts');
  setBundledAssetsRoot(assets);
  const { ensureDefaultPermissions } = await import('./permissions-defaults.ts');
  ensureDefaultPermissions();
  vi.resetModules();
  return readFileSync(path, 'utf8');
}

it('installs the shipped rules, and keeps what stood in a file that nothing could read', async () => {
  expect(JSON.parse(await start())).toEqual(shipped);
  // The comma before the closing brace breaks the JSON, so here not even the denial is taken over;
  // it survives only in the copy.
  const broken = '{"deniedBashPatterns": ["^secret"], }';
  expect(JSON.parse(await start(broken))).toEqual(shipped);
  const copy = readdirSync(getAppPermissionsDir()).find((name) => name !== 'default.json')!;
  expect(readFileSync(join(getAppPermissionsDir(), copy), 'utf8')).toBe(broken);
});

it('adds what a newer version has new, and takes nothing from the user', async () => {
  // `mine` is no key of the rules and has to survive. `^cat$` is also shipped, there with a
  // comment.
  const own = { mine: 1, version: '2026-01-15', deniedBashPatterns: ['^mine$'], allowedBashPatterns: ['^cat$'] };
  // Only `^ls$` is appended: `^cat$` is known by its text, so the user's plain entry stays without
  // the new comment. The shipped denial `^never$` is not added.
  expect(JSON.parse(await start(JSON.stringify(own)))).toEqual({
    ...own,
    version: shipped.version,
    allowedBashPatterns: ['^cat$', '^ls$'],
    allowedMcpPatterns: [],
    blockedCommandHints: shipped.blockedCommandHints,
  });
  // With a version above the shipped one the file must stay untouched, hence the comparison of the
  // text and not of the parsed rules.
  const newer = JSON.stringify({ version: '2027-01-01' });
  expect(await start(newer)).toBe(newer);
});

it('denies and allows again what a file holds', () => {
  const file = { deniedBashPatterns: [{ pattern: '^a', comment: 'why' }], allowedMcpPatterns: ['list'] };
  // The pattern is denied already, so the entry keeps its comment and no plain `^a` is put beside
  // it.
  expect(applyDeniedPatternToggle(file, 'bash', '^a', true)).toEqual(file);
  expect(applyDeniedPatternToggle(file, 'bash', '^a', false).deniedBashPatterns).toEqual([]);
  expect(applyDeniedPatternToggle(null, 'mcp', 'x', true)).toEqual({ deniedMcpPatterns: ['x'] });
  const denied = { ...file, deniedMcpPatterns: ['list'] };
  expect(applyDeniedAllToggle(file, true)).toMatchObject(denied);
  expect(applyDeniedAllToggle(denied, true)).toMatchObject(denied);
  expect(applyDeniedAllToggle(denied, false)).toMatchObject({ deniedBashPatterns: [], deniedMcpPatterns: [] });
});

it('gives back the choices for single rules when all rules are denied and allowed again', () => {
  const rules = { allowedBashPatterns: ['^a', '^b', '^c'], deniedBashPatterns: ['^a', '^gone'], deniedMcpPatterns: [] };
  // Each result is the file for the next switch, so `true, false` denies all and then allows all
  // again.
  const set = (file: PermissionsConfigFile, ...all: boolean[]) => all.reduce(applyDeniedAllToggle, file);
  // Denying all gives `^a`, `^b`, `^c` and `^gone`; allowing again leaves `^a` and `^gone`, which
  // were denied singly before.
  expect(set(rules, true, false)).toEqual(rules);
  // The second denial must not take the full list of the first for the user's choices.
  expect(set(rules, true, true, false)).toEqual(rules);
  // Without an earlier denial of all there is nothing to give back, so the list is emptied. The
  // choices are still remembered, as the next line shows with `^gone`.
  expect(set(rules, false).deniedBashPatterns).toEqual([]);
  expect(new Set(set(rules, false, true).deniedBashPatterns)).toEqual(new Set(['^a', '^b', '^c', '^gone']));
  expect(set(rules, false, true, false).deniedBashPatterns).toEqual(['^a', '^gone']);
  // Allowing `^a` while all are denied also changes the remembered choices, so it does not come
  // back as denied afterwards.
  const butA = applyDeniedPatternToggle(set(rules, true), 'bash', '^a', false);
  expect(set(butA, false).deniedBashPatterns).toEqual(['^gone']);
});

it('takes back the shipped rules that were withdrawn, and only these', async () => {
  const hint = { command: 'awk', reason: 'Old' };
  const withdrawn = { allowedBashPatterns: ['^old$'], allowedMcpPatterns: ['view'], blockedCommandHints: [hint] };
  writeFileSync(join(assets, 'resources/permissions/withdrawn.json'), JSON.stringify(withdrawn));
  // There is no version, so the file counts as the oldest and is migrated. `^old$|^mine$` contains
  // a withdrawn text without being equal to it and stays, and so does the denial `^old$`, since
  // only allowances and hints are withdrawn.
  const own = {
    ...withdrawn,
    allowedBashPatterns: [{ pattern: '^old$', comment: 'shipped' }, '^old$|^mine$'],
    deniedBashPatterns: ['^old$'],
  };
  expect(JSON.parse(await start(JSON.stringify(own)))).toEqual({
    ...shipped,
    allowedBashPatterns: ['^old$|^mine$', ...shipped.allowedBashPatterns!],
    allowedMcpPatterns: [],
    deniedBashPatterns: ['^old$'],
  });
});
