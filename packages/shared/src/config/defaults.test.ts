/*
 * Checks how the configuration folder is prepared and read: which defaults end up in it, how
 * stored permission modes are normalized, what is cleared away, and what ripgrep may find there.
 * Each test gets its own folder and takes the functions from `load`, because the flags for work
 * already done live in the modules themselves. Most of the checks look at the real files
 * afterwards.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { rgPath } from '@vscode/ripgrep';
import { beforeEach, expect, it, vi } from 'vitest';

// Preparing the folder happens once per process, so each test loads the modules anew.
async function load(assetsRoot?: string) {
  // Must come before the imports, or they would return the modules whose work is already done. The
  // assets root is set on the same new copy of `paths.ts` that `defaults.ts` then imports.
  vi.resetModules();
  const { setBundledAssetsRoot } = await import('../utils/paths.ts');
  if (assetsRoot) setBundledAssetsRoot(assetsRoot);
  return { ...(await import('./defaults.ts')), ...(await import('../docs/builtin.ts')) };
}

let folder: string;
let file: string;
beforeEach(() => {
  folder = freshConfigFolder();
  file = join(folder, 'config-defaults.json');
});

it('installs the shipped defaults over an edited copy', async () => {
  writeFileSync(file, '{"edited": true}');
  // The real resource folder of the desktop application, so the comparison below fails as soon as
  // its JSON file and the table in `defaults.ts` drift apart.
  const application = join(import.meta.dirname, '../../../../apps/desktop');
  const { ensureConfigDir, loadConfigDefaults, SHIPPED_CONFIG_DEFAULTS } = await load(application);
  ensureConfigDir();
  expect(loadConfigDefaults()).toEqual(SHIPPED_CONFIG_DEFAULTS);
  expect(SHIPPED_CONFIG_DEFAULTS).toMatchObject({
    defaults: { extendedPromptCache: false },
    workspaceDefaults: { permissionMode: 'safe', cyclablePermissionModes: ['safe', 'allow-all'] },
  });
});

it('writes the built-in values only where there are none', async () => {
  writeFileSync(file, '{"edited": true}');
  (await load()).ensureConfigDir();
  expect(readFileSync(file, 'utf8')).toBe('{"edited": true}');
  rmSync(folder, { recursive: true });
  // A second load is needed: in the first one the directory counts as ready, so `ensureConfigDir`
  // would return without making the removed folder again.
  const { ensureConfigDir, loadConfigDefaults, FALLBACK_CONFIG_DEFAULTS } = await load();
  expect(loadConfigDefaults).toThrow(`config-defaults.json not found at ${file}.`);
  ensureConfigDir();
  expect(loadConfigDefaults()).toEqual(FALLBACK_CONFIG_DEFAULTS);
});

// In the second case the repeated `explore` collapses, leaving two modes, which is just enough. In
// the third only `ask` survives, and one is too few to cycle through, so the full list takes its
// place.
it.each([
  [undefined, { permissionMode: 'ask', cyclablePermissionModes: ['safe', 'ask', 'allow-all'] }],
  [
    { permissionMode: 'Ask to edit', cyclablePermissionModes: ['explore', 'Execute', 'explore'] },
    { permissionMode: 'ask', cyclablePermissionModes: ['safe', 'allow-all'] },
  ],
  [
    { permissionMode: 5, cyclablePermissionModes: ['ask', 'unknown', 7] },
    { permissionMode: 'ask', cyclablePermissionModes: ['safe', 'ask', 'allow-all'] },
  ],
])('reads the workspace defaults %j', async (workspaceDefaults, expected) => {
  const { loadConfigDefaults } = await load();
  writeFileSync(file, JSON.stringify({ workspaceDefaults }));
  expect(loadConfigDefaults().workspaceDefaults).toEqual(expected);
});

it('clears away what killed processes left, but no write that may still run', async () => {
  const [old, recent] = ['.config.json.12-0123456789ab.tmp', '.config.json.13-0123456789ab.tmp'];
  for (const name of [old, recent]) writeFileSync(join(folder, name), '');
  // A day old, well past the limit of one hour; the other file has only just been written.
  const yesterday = new Date(Date.now() - 86_400_000);
  utimesSync(join(folder, old), yesterday, yesterday);
  (await load()).ensureConfigDir();
  expect(readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([recent]);
});

it('copies the docs that can be read, once', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const root = join(folder, 'app');
  // A folder among the docs can't be read as a file, which provokes the logged failure while
  // `labels.md` is still copied.
  mkdirSync(join(root, 'resources', 'docs', 'drafts'), { recursive: true });
  writeFileSync(join(root, 'resources', 'docs', 'labels.md'), '# Labels');
  const { DOCS_DIR, initializeDocs } = await load(root);
  initializeDocs();
  expect(readdirSync(DOCS_DIR)).toEqual(['labels.md']);
  expect(log).toHaveBeenCalledWith('[docs] Failed to load drafts:', expect.any(Error));
  // If the second call did any work, the folder would be back.
  rmSync(DOCS_DIR, { recursive: true });
  initializeDocs();
  expect(existsSync(DOCS_DIR)).toBe(false);
});

it('keeps the sign-ins out of what searches through the folder find', async () => {
  (await load()).ensureConfigDir();
  const signIns = ['credentials.enc', 'browser/pane/Local State', 'workspaces/w/messaging/whatsapp-auth/creds.json'];
  for (const name of [...signIns, 'workspaces/w/notes.md']) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), 'found it');
  }
  const search = (place: string) =>
    spawnSync(rgPath, ['--hidden', '-l', 'found it', join(folder, place)], { encoding: 'utf8' }).stdout;
  // The second search starts below the folder that holds `.ignore`; ripgrep also honours such
  // files in parent folders, so the result must be the same.
  const notes = `${join(folder, 'workspaces/w/notes.md')}\n`;
  expect([search(''), search('workspaces/w')]).toEqual([notes, notes]);
});
