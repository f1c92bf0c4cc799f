/*
 * Runs the installed oxlint on one generated file in a temporary folder and compares its findings
 * with CASES. Each case fills one line of that file, so the line number of a finding leads back to
 * its case. Plugins and rule settings come from the project's own configuration, so a rule that is
 * not switched on there fails its cases.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';

const ROOT = join(import.meta.dirname, '../../../..');

/** A line of code, and the rules that report it. */
const CASES: [string, ...string[]][] = [
  ['desktopApi().openFile(p); window.desktopAPI?.openFile(p)', 'no-direct-file-open', 'no-direct-file-open'],
  ['api.openFile(p)'],
  ['navigator.platform', 'no-direct-platform-check'],
  ["p.startsWith(folder + '/')", 'no-hardcoded-path-separator'],
  ["p.startsWith(folder + sep); p.includes('/' + folder); p.includes(folder + '/' + name)"],
  ['({ zIndex = 50 }) => 0', 'no-hardcoded-z-index'],
  ["use({ zIndex: '400' }); box.style.zIndex = 9", 'no-hardcoded-z-index', 'no-hardcoded-z-index'],
  ["use({ zIndex: 'calc(var(--z-menu) + 1)' }, { zIndex: -1 }, { zIndex: ' Auto ' }, { zIndex: index + 1 })"],
  ["use('hover:shadow-sm shadow-none drop-shadow-md --shadow-color', { boxShadow: ' NONE ' })"],
  ['use(`shadow-2xl shadow-[0_0_1px]`)', 'no-nonstandard-shadows', 'no-nonstandard-shadows'],
  ['box.style.boxShadow = ring', 'no-nonstandard-shadows'],
  ['use(source.config.isAuthenticated)', 'no-inline-source-auth-check'],
  ['source.config.isAuthenticated = true'],
  ["window.localStorage.getItem('a')", 'no-localstorage'],
];

it('reports what breaks a rule, and nothing that only looks like it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'lint-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const project = JSON.parse(readFileSync(join(ROOT, '.oxlintrc.json'), 'utf8'));
  // The configuration is written to the temporary folder, from which relative plugin paths would
  // lead nowhere.
  const jsPlugins = project.jsPlugins.map((path: string) => join(ROOT, path));
  const { rules } = project.overrides.find(
    (override: { rules: object }) => 'velto-agent/no-localstorage' in override.rules,
  );
  // Without this, oxlint's default category would add findings of its own rules.
  const config = { jsPlugins, categories: { correctness: 'off' }, rules };
  writeFileSync(join(folder, '.oxlintrc.json'), JSON.stringify(config));
  writeFileSync(join(folder, 'cases.ts'), CASES.map(([code]) => code).join(';\n'));
  const linter = [join(ROOT, 'node_modules/oxlint/bin/oxlint'), '--format=unix', '--threads=1', 'cases.ts'];
  const { stdout } = spawnSync(process.execPath, linter, { cwd: folder, encoding: 'utf8' });
  const findings = [...stdout.matchAll(/^cases\.ts:(\d+):.*\(([\w-]+)\)\]$/gm)];
  const rulesAt = (line: number) => findings.filter((finding) => finding[1] === `${line}`).map((finding) => finding[2]);
  // The comparison counts repeats: two findings of one rule on a line need its name twice, and a
  // case without names must stay silent.
  expect(CASES.map(([code], index) => [code, ...rulesAt(index + 1)])).toEqual(CASES);
});
