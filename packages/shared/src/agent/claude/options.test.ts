/*
 * Checks what `getDefaultOptions`, `daysToKeepConversations`, `buildClaudeSubprocessEnv` and
 * `ClaudeAuth` do with the files and variables they find. A test writes files into its own home or
 * stubs variables, makes one call, and then looks at the disk, the returned value or
 * `process.env`. Because the home changes with each test, paths are worked out at the time of use
 * and never kept in a constant.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getSetAsideFiles } from '../../utils/disk/json-store.ts';
import { ClaudeAuth } from './process/auth.ts';
import { buildClaudeSubprocessEnv, getDefaultOptions } from './options.ts';
import { daysToKeepConversations, resetClaudeConfigCheck } from './user-config.ts';

const BOM = '\u{FEFF}';
let home: TestHome;
const file = () => join(homedir(), '.claude.json');
/**
 * Gives the contents of the copies, not their names. A missing folder counts as no copies, so
 * cases that keep nothing can compare with an empty list.
 */
const copies = () => {
  const folder = join(homedir(), '.velto', 'claude-config-copies');
  return existsSync(folder) ? readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8')) : [];
};

beforeEach(() => {
  home = makeTestHome();
  home.enter();
  resetClaudeConfigCheck();
});
afterEach(() => home.dispose());

// The columns are the case, the text before (undefined for no file), the text after, and the
// copies kept. Removing a byte order mark loses nothing, so no copy is expected; the broken text
// is copied and then replaced by `{}`. The odd spacing and the line break of the good text would
// be lost if the file were parsed and written again.
it.each<[string, string | undefined, string, string[]]>([
  ['none', undefined, '{}', []],
  ['only a mark', BOM, '{}', []],
  ['a mark before good text', `${BOM}{"a": 1}`, '{"a": 1}', []],
  ['good text', '{ "a":1 }\n', '{ "a":1 }\n', []],
  ['broken text', '{"a": 1', '{}', ['{"a": 1']],
])('leaves a file that the executable can read (%s)', (_name, before, after, kept) => {
  if (before !== undefined) writeFileSync(file(), before);
  getDefaultOptions();
  expect(readFileSync(file(), 'utf8')).toBe(after);
  expect(copies()).toEqual(kept);
  // The user hears of what was replaced.
  expect(getSetAsideFiles().filter(({ path }) => path === file())).toHaveLength(kept.length);
});

it('leaves a file alone that cannot be read now', () => {
  // A folder in the file's place makes reading fail in another way than a missing file does, and
  // `getDefaultOptions` must neither throw nor replace it.
  mkdirSync(file());
  getDefaultOptions();
  expect(readdirSync(homedir())).toContain('.claude.json');
  rmSync(file(), { recursive: true });
});

it('keeps a copy of what it removes, and leaves other names alone', () => {
  for (const name of ['.claude.json.backup', '.claude.json.corrupted.123', '.claude.json.corrupted']) {
    // Each file holds its own name, so the contents that `copies` returns tell which files were
    // copied.
    writeFileSync(join(homedir(), name), name);
  }
  getDefaultOptions();
  expect(readdirSync(homedir()).filter((name) => name.startsWith('.claude.json'))).toEqual([
    '.claude.json',
    '.claude.json.corrupted',
  ]);
  expect(copies().sort()).toEqual(['.claude.json.backup', '.claude.json.corrupted.123']);
});

// A year is the least: 7 becomes 365, while 9999 stays. The last text lacks its closing brace, so
// the user's wish is unknown, and 36,500 days (a hundred years) stand in for never.
it.each([
  ['says nothing', '{}', 365],
  ['wants them cleared sooner', '{"cleanupPeriodDays": 7}', 365],
  ['wants them kept longer', '{"cleanupPeriodDays": 9999}', 9999],
  ['has settings that cannot be read', '{"cleanupPeriodDays": 9999', 36_500],
])('keeps conversations for a year, and never clears those of a user who %s', (_name, settings, days) => {
  mkdirSync(join(homedir(), '.claude'), { recursive: true });
  writeFileSync(join(homedir(), '.claude', 'settings.json'), settings);
  expect(daysToKeepConversations()).toBe(days);
});

it('keeps Bedrock and the secrets of our own process out of the environment', () => {
  vi.stubEnv('VELTO_SERVER_TOKEN', 'secret');
  vi.stubEnv('VELTO_WH_CHAT_URL', 'secret');
  vi.stubEnv('AWS_BEARER_TOKEN_BEDROCK', 'secret');
  const env = buildClaudeSubprocessEnv({ CLAUDE_CODE_USE_BEDROCK: '1', VELTO_DEBUG: '1', MINE: 'x' });
  expect(JSON.stringify(env)).not.toContain('secret');
  // `VELTO_DEBUG` is written after the overrides, from this process's own flag, so the '1' passed
  // in becomes '0'. The Bedrock switch also comes in as an override, and is gone because removal
  // is the last step before the filter.
  expect(env).toMatchObject({ MINE: 'x', VELTO_DEBUG: '0', FORCE_PROMPT_CACHING_5M: '1' });
  expect(env).not.toHaveProperty('CLAUDE_CODE_USE_BEDROCK');
});

it.each([
  [true, undefined],
  [false, '1'],
])('asks for the long context as the switch says: %s', (enable1MContext, disabled) => {
  mkdirSync(join(homedir(), '.velto'), { recursive: true });
  writeFileSync(join(homedir(), '.velto', 'config.json'), JSON.stringify({ enable1MContext }));
  expect(buildClaudeSubprocessEnv().CLAUDE_CODE_DISABLE_1M_CONTEXT).toBe(disabled);
});

it("reports a missing connection and touches no other agent's credentials", async () => {
  vi.stubEnv('ANTHROPIC_API_KEY', 'of the environment');
  // No connection of this name is stored, so `resolve` returns its warning at the lookup, before
  // any credential is fetched.
  const auth = new ClaudeAuth('gone');
  expect(await auth.resolve()).toEqual({
    authInjected: false,
    authWarning: 'Connection not found: gone',
    authWarningLevel: 'error',
  });
  expect(process.env.ANTHROPIC_API_KEY).toBe('of the environment');
});
