/*
 * These tests drive workspace creation, settings, naming, deletion and git hiding against real
 * folders, and the last one runs real git. Each test starts from a fresh config folder and a path
 * in it where no workspace exists yet, so it must first create one or write the settings by hand.
 * Most then read back through the public loaders, so that what was stored and what is reported are
 * checked together.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ensureSessionDir } from '../sessions/paths.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from './config.ts';
import { createWorkspaceAtPath, generateUniqueWorkspacePath } from './create.ts';
import { deleteWorkspaceFolder, renameWorkspaceFolder } from './folder.ts';
import { hideFromGit } from './git-ignore.ts';
import { getWorkspaceSummary, loadWorkspace } from './overview.ts';
import { ensurePluginManifest, extractWorkspaceSlug, readPluginName } from './plugin-manifest.ts';
import { getWorkspaceColorTheme, isLocalMcpEnabled, setWorkspaceColorTheme } from './settings.ts';
import { extractWorkspaceSlugFromPath, generateSlug } from './slug.ts';

let root: string;
beforeEach(() => {
  // Only the path is set here. Tests that write straight into it have to make the folder first.
  root = join(freshConfigFolder(), 'workspaces', 'notes');
});

const configFile = () => join(root, 'config.json');
/**
 * Writes the raw JSON past saveWorkspaceConfig, so that values the application would not store
 * itself still reach the reader.
 */
const storeDefaults = (defaults: object) => {
  mkdirSync(root, { recursive: true });
  writeFileSync(configFile(), JSON.stringify({ id: 'a', name: 'A', defaults }));
};

it('starts with the session defaults of the application', () => {
  const config = createWorkspaceAtPath(root, 'Übersicht', { model: 'm' });
  expect(config).toMatchObject({
    slug: 'ubersicht',
    defaults: {
      permissionMode: 'safe',
      cyclablePermissionModes: ['safe', 'allow-all'],
      enabledSourceSlugs: [],
      model: 'm',
    },
    localMcpServers: { enabled: true },
  });
  expect(loadWorkspaceConfig(root)).toMatchObject({ ...config, updatedAt: expect.any(Number) });
  // Not recursive, so this also fails if creation did not make the sources folder. The empty
  // folder is enough to be listed as a source.
  mkdirSync(join(root, 'sources', 'github'));
  expect(loadWorkspace(root)).toMatchObject({ sourceSlugs: ['github'], sessionCount: 0 });
  expect(getWorkspaceSummary(root)).toMatchObject({ slug: 'ubersicht', sourceCount: 1 });
});

it('cannot be made without the defaults file', () => {
  // Two levels above the workspace is the config folder. Without force, rmSync would throw if the
  // defaults were not there to begin with.
  rmSync(join(root, '../../config-defaults.json'));
  expect(() => createWorkspaceAtPath(root, 'x')).toThrow('Ensure ensureConfigDir() was called at startup.');
});

// Old names are translated and unusable values dropped, one entry at a time: of 'execute', 5,
// 'safe', 'explore' only 'allow-all' and 'safe' remain. A single mode leaves nothing to cycle
// through, so all three come back. A stored null is kept, unlike a value of the wrong type.
it.each([
  [{ permissionMode: 'Execute' }, { permissionMode: 'allow-all' }],
  [{ permissionMode: 'nonsense' }, {}],
  [{ cyclablePermissionModes: ['ask'] }, { cyclablePermissionModes: ['safe', 'ask', 'allow-all'] }],
  [{ cyclablePermissionModes: ['execute', 5, 'safe', 'explore'] }, { cyclablePermissionModes: ['allow-all', 'safe'] }],
  [{ workingDirectory: '~/code' }, { workingDirectory: join(homedir(), 'code') }],
  [{ thinkingLevel: 'think' }, { thinkingLevel: 'medium' }],
  [{ thinkingLevel: 'ultra' }, {}],
  [{ enabledSourceSlugs: 'github' }, { enabledSourceSlugs: ['github'] }],
  [{ enabledSourceSlugs: ['a', { slug: 'b' }], model: {}, workingDirectory: ['~'] }, { enabledSourceSlugs: ['a'] }],
  [
    { model: null, workingDirectory: null },
    { model: null, workingDirectory: null },
  ],
])('reads the defaults %j as %j', (stored, expected) => {
  storeDefaults(stored);
  expect(loadWorkspaceConfig(root)?.defaults).toEqual(expected);
});

it('stores the working directory portably and leaves the given record alone', () => {
  storeDefaults({ workingDirectory: '~/code' });
  const config = loadWorkspaceConfig(root)!;
  saveWorkspaceConfig(root, config);
  // Loading had expanded the tilde to the home folder, so saving has to shorten it again, and on a
  // copy: the caller's record still holds the full path.
  expect(readFileSync(configFile(), 'utf8')).toContain('"workingDirectory": "~/code"');
  expect(config.defaults?.workingDirectory).toBe(join(homedir(), 'code'));
});

// The first two do not parse; the others parse but are no settings record. All must give null and
// not throw.
it.each(['', '{', 'null', '[]'])('reads a damaged file as none: %s', (text) => {
  storeDefaults({});
  writeFileSync(configFile(), text);
  expect([loadWorkspaceConfig(root), loadWorkspace(root), getWorkspaceSummary(root)]).toEqual([null, null, null]);
});

it('refuses a colour theme that could not be a file name', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  storeDefaults({ colorTheme: 'nord' });
  // The first has characters outside the pattern, the second is one longer than the 64 allowed.
  // Both leave 'nord' in place.
  for (const id of ['../x', 'a'.repeat(65)]) setWorkspaceColorTheme(root, id);
  expect(getWorkspaceColorTheme(root)).toBe('nord');
  expect(warn).toHaveBeenCalledWith('[workspace-storage] Invalid theme ID rejected: ../x');
  setWorkspaceColorTheme(root, 'default');
  expect(getWorkspaceColorTheme(root)).toBe('default');
  // Without an id the key is removed, not set to null, so the defaults end up empty.
  setWorkspaceColorTheme(root);
  expect(loadWorkspaceConfig(root)?.defaults).toEqual({});
});

// The variable wins whenever it is set, and only "true" in any case turns servers on: '1' means
// off even against a setting of true. With neither, they are on.
it.each([
  ['TRUE', false, true],
  ['1', true, false],
  [undefined, false, false],
  [undefined, undefined, true],
])('local servers with the variable %s and the setting %s: %s', (variable, enabled, expected) => {
  vi.stubEnv('VELTO_LOCAL_MCP_ENABLED', variable);
  mkdirSync(root, { recursive: true });
  // JSON.stringify leaves out an undefined value, so the last row stores an empty localMcpServers.
  writeFileSync(configFile(), JSON.stringify({ localMcpServers: { enabled } }));
  expect(isLocalMcpEnabled(root)).toBe(expected);
});

describe('names', () => {
  it('agents keep the one they first knew', () => {
    expect(extractWorkspaceSlug(root, 'id')).toBe('notes');
    ensurePluginManifest(root, 'My Workspace!');
    // Does nothing, since a manifest exists by now. The closing dash in the expected name comes
    // from the exclamation mark, as the manifest's name is not trimmed the way a slug is.
    ensurePluginManifest(root, 'Other');
    expect(readPluginName(root)).toBe('velto-workspace-my-workspace-');
    expect(extractWorkspaceSlug(root, 'id')).toBe('velto-workspace-my-workspace-');
  });

  // Empty segments are skipped, so a closing slash does no harm, and a bare root has only the
  // fallback left.
  it.each([
    ['/a/b/', 'b'],
    ['C:\\work\\notes', 'notes'],
    ['/', 'id'],
  ])('the folder name of %s is %s', (path, expected) => {
    expect(extractWorkspaceSlugFromPath(path, 'id')).toBe(expected);
  });

  // A run such as " & " becomes one dash, and dashes at the ends go. When nothing is left the name
  // is 'workspace', and a Windows device name gets a number.
  it.each([
    ['  My Notes & Plans ', 'my-notes-plans'],
    ['Ügyfél', 'ugyfel'],
    ['Große Łódź', 'grosse-lodz'],
    ['日本語', 'workspace'],
    ['../..', 'workspace'],
    ['Aux', 'aux-1'],
  ])('the slug of %s is %s', (name, expected) => {
    expect(generateSlug(name)).toBe(expected);
  });

  it('a new folder takes the first free one', () => {
    const base = join(root, '..');
    mkdirSync(join(base, 'notes-2'), { recursive: true });
    expect(generateUniqueWorkspacePath('Notes', base)).toBe(join(base, 'notes'));
    // Would throw if the call above had made the folder: it only proposes a path.
    mkdirSync(join(base, 'notes'));
    expect(generateUniqueWorkspacePath('Notes', base)).toBe(join(base, 'notes-3'));
  });
});

it('deletes a workspace only where no other work can lie', () => {
  // Lies beside the config folder, not in it, which is why the test has to remove it itself at the
  // end.
  const elsewhere = join(root, '../../../project');
  for (const path of [root, elsewhere]) createWorkspaceAtPath(path, 'Notes');
  expect(renameWorkspaceFolder(root, ' Memos ')).toBe(true);
  expect(loadWorkspaceConfig(root)?.name).toBe('Memos');
  // Refused are a real workspace outside the workspaces folder, and that folder itself. Only one
  // directly inside it goes.
  expect([
    deleteWorkspaceFolder(elsewhere),
    deleteWorkspaceFolder(join(root, '..')),
    deleteWorkspaceFolder(root),
  ]).toEqual([false, false, true]);
  expect([elsewhere, root].map((path) => loadWorkspaceConfig(path) === null)).toEqual([false, true]);
  rmSync(elsewhere, { recursive: true });
});

it('hides no folders of others that are named by the day, too', () => {
  mkdirSync(join(root, 'sessions/240512-jazz-night'), { recursive: true });
  hideFromGit(root);
  // readdirSync lists hidden files too, so a .gitignore written here would show up.
  expect(readdirSync(join(root, 'sessions'))).toEqual(['240512-jazz-night']);
});

it('keeps the chats of a new workspace out of its repository, and leaves an older one as it is', () => {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8' });
  const chat = join(root, 'sessions/260101-calm-river');
  createWorkspaceAtPath(root, 'A');
  git('init', '--quiet');
  mkdirSync(chat);
  writeFileSync(join(chat, 'session.jsonl'), '');
  writeFileSync(join(root, 'sessions/store.ts'), '');
  // The chat is hidden by its six digits and dash, and the .gitignore by its own first rule. A
  // file of the project in the same folder stays visible.
  expect(git('status', '--short', '-uall', 'sessions')).toBe('?? sessions/store.ts\n');
  rmSync(join(root, 'sessions/.gitignore'));
  // The sessions folder exists, so the ignore file is not written again: whoever deleted it wants
  // the chats in git.
  createWorkspaceAtPath(root, 'A');
  expect(git('status', '--short', '-uall', 'sessions')).toContain('session.jsonl');
  // As in a clone, which has the settings but no chats.
  rmSync(join(root, 'sessions'), { recursive: true });
  ensureSessionDir(root, '260101-calm-river');
  writeFileSync(join(chat, 'session.jsonl'), '');
  expect(git('status', '--short', '-uall', 'sessions')).toBe('');
});
