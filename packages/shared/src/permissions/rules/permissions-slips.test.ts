/*
 * Checks that a slip in a permissions file doesn't switch its denials off, both while the
 * application runs and after a restart. A sound file is loaded first, then overwritten with a
 * broken text, and the merged rules and the reported paths are compared. Module state stands for
 * the running application, and the folder on disk is all that two starts share.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

const SHIPPED = { version: '2026-01-01', allowedBashPatterns: ['^ls$'] };
/**
 * `note` is no slip although the schema doesn't know it: only lists and objects under unknown
 * names count as misspelt.
 */
const SOUND = { version: '2026-01-01', allowedBashPatterns: ['^cat$'], deniedBashPatterns: ['^head'], note: 'mine' };
const assets = mkdtempSync(join(tmpdir(), 'velto-assets-'));
let folder: string;
let root: string;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  folder = freshConfigFolder();
  root = join(folder, 'workspaces', 'a');
  for (const place of [root, join(folder, 'permissions'), join(assets, 'resources/permissions')]) {
    mkdirSync(place, { recursive: true });
  }
  writeFileSync(join(assets, 'resources/permissions/default.json'), JSON.stringify(SHIPPED));
});
afterEach(() => vi.resetModules());

/** What an application that has just started goes by. */
async function start() {
  // Must precede the imports, or they would return the modules of the previous start with all they
  // remember.
  vi.resetModules();
  const { setBundledAssetsRoot } = await import('../../utils/paths.ts');
  setBundledAssetsRoot(assets);
  const { ensureDefaultPermissions } = await import('./permissions-defaults.ts');
  ensureDefaultPermissions();
  const { permissionsConfigCache } = await import('./permissions-config.ts');
  const { getFileSlips } = await import('../../utils/disk/last-sound.ts');
  const { getSetAsideFiles } = await import('../../utils/disk/json-store.ts');
  return {
    rules() {
      // Without this the rules could come from the cache instead of the text just written.
      permissionsConfigCache.clear();
      const { readOnlyBashPatterns, deniedBashPatterns } = permissionsConfigCache.getMergedConfig({
        workspaceRootPath: root,
      });
      return [readOnlyBashPatterns, deniedBashPatterns].map((list) => list.map(({ source }) => source));
    },
    // Both kinds of report are joined, so an expected `[path]` also means that the file is named
    // just once.
    told: () => [...getFileSlips(), ...getSetAsideFiles()].map(({ path }) => path),
  };
}

/**
 * A change to `undefined` removes the key, as JSON has no such value.
 */
const edited = (change: object) => JSON.stringify({ ...SOUND, ...change });
const SLIPS: [string, string][] = [
  ['cut off', JSON.stringify(SOUND).slice(0, 40)],
  ['empty', ''],
  ['zeros', '\0'.repeat(90)],
  ['a comma too many', JSON.stringify(SOUND).replace('}', ',}')],
  ['a value of the wrong kind', edited({ allowedWritePaths: 1 })],
  ['half an expression', edited({ deniedBashPatterns: ['^(head'] })],
  ['nothing but a misspelt name', JSON.stringify({ deniedBashPattern: ['^head'] })],
  ['a misspelt name', edited({ deniedBashPatterns: undefined, deniedBashPattern: ['^head'] })],
];

it.each(SLIPS.flatMap(([slip, text]) => ['permissions.json', 'default.json'].map((file) => [slip, file, text])))(
  'denies as before after %s in %s, also when it starts again, and says so',
  async (_slip, file, text) => {
    const path = file === 'default.json' ? join(folder, 'permissions', file) : join(root, file);
    writeFileSync(path, JSON.stringify(SOUND));
    const running = await start();
    expect(running.rules()[1]).toEqual(['^head']);
    expect(running.told()).toEqual([]);
    writeFileSync(path, text);
    // `^cat$` was allowed by the broken file and is gone; its denial `^head` stays.
    const held = [['^ls$'], ['^head']];
    expect(running.rules()).toEqual(held);
    expect(running.told()).toEqual([path]);

    const again = await start();
    expect(again.rules()).toEqual(held);
    expect(again.told()).toEqual([path]);
    // An empty list is sound, so the remembered denials end here.
    writeFileSync(path, JSON.stringify({ ...SOUND, deniedBashPatterns: [] }));
    expect(again.rules()[1]).toEqual([]);
  },
);

it('also denies what can be read of a file that was never sound', async () => {
  // The `(` doesn't compile, so there is no earlier sound state and `^head` can only come from the
  // present text.
  writeFileSync(join(root, 'permissions.json'), edited({ deniedMcpPatterns: ['('] }));
  expect((await start()).rules()).toEqual([['^ls$'], ['^head']]);
  expect(readdirSync(root)).toEqual(['permissions.json']);
});
