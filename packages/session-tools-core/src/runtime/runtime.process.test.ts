/*
 * Tests the choice of a runtime, the check of paths for new files, the ending of child processes
 * and Python's encoding, with real files, links and processes. Each test gets a fresh folder and
 * emptied VELTO variables, so that the machine's own settings don't decide the choice.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isPathWithinDirectoryForCreation } from './path-security.ts';
import { resolveScriptRuntime } from './resolve-script-runtime.ts';
import { runChild } from './run-child.ts';
import { createScriptRuntimeEnv } from './sandbox-env.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'runtime-'));
  for (const name of ['UV', 'NODE', 'BUN', 'IS_PACKAGED', 'RESOURCES_BASE', 'APP_ROOT'])
    vi.stubEnv(`VELTO_${name}`, '');
});
afterEach(() => rmSync(folder, { recursive: true }));

it.each([
  ['python3', { VELTO_UV: 'uv', PATH: '/nowhere' }, 'Python runtime unavailable: uv was not found.'],
  ['python3', { VELTO_UV: 'uv', VELTO_IS_PACKAGED: 'true' }, 'Python runtime unavailable in packaged app'],
  ['node', { VELTO_NODE: 'node', VELTO_IS_PACKAGED: '1' }, 'Node runtime from env is not an absolute/bundled path'],
  ['other', { VELTO_BUN: '/no/bun', VELTO_IS_PACKAGED: 'true' }, 'Bun runtime from env does not exist: /no/bun.'],
])('finds no runtime for %s with %j', (language, env, message) => {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  expect(() => resolveScriptRuntime(language)).toThrow(message);
});

it('takes the variable before the shipped copy, and that before the search path', () => {
  mkdirSync(join(folder, 'vendor/node'), { recursive: true });
  writeFileSync(join(folder, 'vendor/node/node'), '');
  // The shipped copy exists already, but with no base folder given it isn't looked for. This line
  // needs a Node on the machine's search path.
  expect(resolveScriptRuntime('node').source).toBe('path');
  expect(resolveScriptRuntime('node', { appRootPath: folder }).source).toBe('bundled');
  vi.stubEnv('VELTO_NODE', 'mine');
  expect(resolveScriptRuntime('node', { appRootPath: folder })).toMatchObject({ command: 'mine', source: 'env' });
});

// "..notes" is a plain name despite its dots. "out/file" doesn't exist, so its nearest existing
// parent counts, a link to the folder above. "dangling" is refused because writing to it would
// create its target elsewhere.
it.each([
  ['new/deep/file', true],
  ['..notes', true],
  ['../file', false],
  ['out/file', false],
  ['dangling', false],
])('may create %s: %s', (name, isAllowed) => {
  symlinkSync(tmpdir(), join(folder, 'out'));
  symlinkSync('/no/such/file', join(folder, 'dangling'));
  expect(isPathWithinDirectoryForCreation(join(folder, name), folder)).toBe(isAllowed);
});

// In the second case the background sleep holds the output pipe open after the shell has ended, so
// the group must be killed then, long before the limit of 600 seconds. Of the ten digits five are
// kept, as `maxOutputChars` says.
it.each([
  ['sleep 600 & sleep 600', 200, { timedOut: true, exitCode: null }],
  ['sleep 600 & echo 0123456789', 600_000, { timedOut: false, exitCode: 0, stdout: '01234' }],
])('does not wait for the children of "%s"', async (script, timeoutMs, outcome) => {
  const options = { cwd: folder, env: process.env, timeoutMs, maxOutputChars: 5 };
  expect(await runChild({ command: 'sh', args: ['-c', script] }, options)).toMatchObject(outcome);
});

it.each([true, false])('Python reads and writes UTF-8 on every system, isolated: %s', (isIsolated) => {
  // The base environment is empty, so the variable can't have been inherited.
  const env = createScriptRuntimeEnv({ language: 'python3', dataDir: folder, isIsolated }, {});
  expect(env).toMatchObject({ PYTHONUTF8: '1' });
});
