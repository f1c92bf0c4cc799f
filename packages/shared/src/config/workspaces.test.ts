/*
 * Runs the workspace list against real files in a config folder that is made anew for each test.
 * Most tests go through the list's functions and then look at what readers get, at the text of the
 * config file or at the folders on disk. Some write the config file directly, to start from a
 * state that saving would not produce, such as a token in plain text or an id equal to a folder's
 * name.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, describe, expect, it } from 'vitest';
import { getCredentialManager } from '../credentials/manager.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../workspaces/config.ts';
import { createWorkspaceAtPath } from '../workspaces/create.ts';
import { CONFIG_FILE, ensureWorkspaceDir } from './paths.ts';
import { getServerConfig, setServerConfig } from './server-config.ts';
import { getSpellCheck, setColorTheme, setSpellCheck } from './settings.ts';
import { saveConfig } from './storage.ts';
import * as list from './workspaces.ts';

let folder: string;
beforeEach(() => {
  folder = freshConfigFolder();
  // Adding a workspace throws when there is no config, so an empty list is stored first.
  saveConfig({ workspaces: [], activeWorkspaceId: null });
});

const pathOf = (name: string) => join(folder, 'workspaces', name);
const add = (name: string) => list.addWorkspace({ name, rootPath: pathOf(name) });
const configText = () => readFileSync(CONFIG_FILE, 'utf8');

it('makes the first workspace active, and the next one when it is removed', async () => {
  const [first, second] = [add('one'), add('two')];
  expect(list.getActiveWorkspace()?.id).toBe(first.id);
  expect(await list.removeWorkspace(first.id)).toBe(true);
  expect(list.getActiveWorkspace()?.id).toBe(second.id);
  // Removal takes away the entry and the data about it, while the workspace's own folder keeps its
  // settings.
  expect(existsSync(join(first.rootPath, 'config.json'))).toBe(true);
  expect(await list.removeWorkspace(first.id)).toBe(false);
  await list.removeWorkspace(second.id);
  expect(JSON.parse(configText())).toMatchObject({ workspaces: [], activeWorkspaceId: null });
});

it('renames the entry when the same path is added again', () => {
  const { id, createdAt } = add('one');
  // The known entry is spread first and the given values over it, so id and creation time survive
  // and the name changes.
  const again = list.addWorkspace({ name: 'Renamed', rootPath: pathOf('one') });
  expect(again).toMatchObject({ id, createdAt, name: 'Renamed' });
  expect(list.getWorkspaces()).toHaveLength(1);
});

it('shows name and icon of the folder itself', () => {
  const { id, rootPath } = add('one');
  const config = loadWorkspaceConfig(rootPath)!;
  saveWorkspaceConfig(rootPath, { ...config, name: 'Über uns' });
  writeFileSync(join(rootPath, 'icon.png'), '');
  const shown = list.getWorkspaceByNameOrId('Über uns')!;
  expect(shown).toMatchObject({ id, name: 'Über uns', slug: 'one' });
  expect(shown.iconUrl).toMatch(/^file:\/\/\/.*one\/icon\.png\?t=\d/);
  // An empty name counts as none, and the folder's name "one" is shown. The lookup goes by id, as
  // the name has just changed.
  saveWorkspaceConfig(rootPath, { ...config, name: '' });
  expect(list.getWorkspaceByNameOrId(id)?.name).toBe('one');
});

describe('tokens', () => {
  const remoteServer = { url: 'ws://host', token: 'remote-secret', remoteWorkspaceId: 'r' };

  it('stay out of the file and are there for readers after any other setting was saved', () => {
    const { id } = list.addWorkspace({ name: 'far', rootPath: pathOf('far'), remoteServer });
    setServerConfig({ enabled: true, port: 9100, token: 'server-secret' });
    // Saving an unrelated setting writes the config anew, which must neither lose the tokens nor
    // put them into the file.
    setColorTheme('nord');
    expect(configText()).not.toContain('secret');
    expect(list.getWorkspaceByNameOrId(id)?.remoteServer).toEqual(remoteServer);
    expect(getServerConfig().token).toBe('server-secret');
    // Saving without a token removes the stored one, so readers no longer get it.
    setServerConfig({ enabled: true, port: 9100 });
    expect(getServerConfig()).toEqual({ enabled: true, port: 9100 });
  });

  it('of a remote server go to no address that only the file names', () => {
    const { id } = list.addWorkspace({ name: 'far', rootPath: pathOf('far'), remoteServer });
    const token = () => list.getWorkspaceByNameOrId(id)?.remoteServer?.token;
    writeFileSync(CONFIG_FILE, configText().replace('ws://host', 'ws://hosts'));
    expect(token()).toBe('');
    list.updateWorkspaceRemoteServer(id, { ...remoteServer, url: 'wss://moved' });
    expect(token()).toBe('remote-secret');
  });

  it('of an older file count until the next save moves them', () => {
    const entry = { id: 'a', name: 'A', rootPath: pathOf('a'), remoteServer };
    writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [entry] }));
    expect(list.getWorkspaces()[0]?.remoteServer?.token).toBe('remote-secret');
    setColorTheme('nord');
    expect(configText()).not.toContain('secret');
    expect(list.getWorkspaces()[0]?.remoteServer?.token).toBe('remote-secret');
  });
});

it('starts the server on the usual port when the file names none that exists', () => {
  // A port that is no number falls back to 9100, while the enabled flag beside it is kept.
  writeFileSync(CONFIG_FILE, '{"workspaces": [], "serverConfig": {"enabled": true, "port": "http"}}');
  expect(getServerConfig()).toEqual({ enabled: true, port: 9100 });
});

describe('removing a workspace', () => {
  const credentials = getCredentialManager();
  // Secrets are kept under the folder's name, here "notes", and not under the workspace's id.
  const sourceSecret = { type: 'source_bearer', workspaceId: 'notes', sourceId: 'github' } as const;

  it('deletes the secrets of its sources, also where an old list had it share them with another workspace', async () => {
    const [first, second] = [add('notes'), list.addWorkspace({ name: 'b', rootPath: join(folder, 'other', 'notes') })];
    // Both folders are called "notes", so adding the second gave it a name of its own for secrets.
    // Without that field both fall back to "notes", as in an old list.
    const workspaces = [first, second].map(({ secretsName: _later, ...entry }) => entry);
    saveConfig({ workspaces, activeWorkspaceId: null });
    await credentials.set(sourceSecret, { value: 'x' });
    // The second run must change nothing: the names differ by then, so no entry is copied again.
    for (let start = 0; start < 2; start++) await list.separateSecrets();
    await list.removeWorkspace(first.id);
    expect(await credentials.get(sourceSecret)).toBeNull();
    // The second workspace reads its copy under its own name, which the removal of the first,
    // deleting what lies under "notes", leaves alone.
    const own = { ...sourceSecret, workspaceId: list.getSecretsName(second.rootPath) };
    expect(await credentials.get(own)).toEqual({ value: 'x' });
    await list.removeWorkspace(second.id);
    expect(await credentials.list()).toEqual([]);
  });

  it('deletes the data about it, but never a workspace folder of that name', async () => {
    const { id } = add('one');
    const data = ensureWorkspaceDir(id);
    await list.removeWorkspace(id);
    expect(existsSync(data)).toBe(false);

    // With the id "one", the path for the application's data is that of the workspace folder
    // itself, so deleting the data would delete the workspace.
    writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [{ id: 'one', name: 'One', rootPath: pathOf('one') }] }));
    await list.removeWorkspace('one');
    expect(existsSync(join(pathOf('one'), 'config.json'))).toBe(true);
  });
});

// Two folders claim the id ws_good, and only the one adopted first keeps it. The id "../.." would
// lead out of the data folder when that is deleted, so a generated one replaces it.
it('adopts folders of the default location under ids that are safe as folder names', () => {
  for (const [name, id] of [
    ['good', 'ws_good'],
    ['same', 'ws_good'],
    ['evil', '../..'],
  ] as const) {
    saveWorkspaceConfig(pathOf(name), { ...createWorkspaceAtPath(pathOf(name), name), id });
  }
  // A folder without workspace settings must not be adopted.
  mkdirSync(pathOf('no-workspace'));
  list.syncWorkspaces();
  const found = list.getWorkspaces();
  expect(found.map((workspace) => workspace.name).toSorted()).toEqual(['evil', 'good', 'same']);
  expect(new Set(found.map((workspace) => workspace.id)).size).toBe(3);
  expect(found.every((workspace) => /^ws_\w+$/.test(workspace.id))).toBe(true);
});

it('keeps a setting that is saved while the workspace is being switched', async () => {
  add('one');
  const { id } = add('two');
  const switching = list.switchWorkspaceAtomic(id);
  // The switch has already read the config and waits for the session. It has to read again before
  // saving, or its older copy would undo this setting.
  setSpellCheck(true);
  const result = await switching;
  expect(result?.workspace.id).toBe(id);
  expect(result?.session.id).toBeTruthy();
  expect(list.getActiveWorkspace()?.id).toBe(id);
  expect(getSpellCheck()).toBe(true);
});

it('knows a folder however its path is written', () => {
  const { id, rootPath } = list.addWorkspace({ name: 'r', rootPath: `${pathOf('r')}/` });
  expect(rootPath).toBe(pathOf('r'));
  // The type matters only on Windows, where a junction needs no special rights.
  symlinkSync(rootPath, join(folder, 'link'), 'junction');
  // Folders are compared by their real path, so trailing slashes, ".." and links lead to the same
  // entry.
  for (const written of [rootPath, `${rootPath}//`, `${rootPath}/../r`, join(folder, 'link')]) {
    expect(list.addWorkspace({ name: 'r', rootPath: written }).id).toBe(id);
  }
  // The folder lies in the default location, and must be recognised there as listed instead of
  // being adopted a second time.
  list.syncWorkspaces();
  expect(list.getWorkspaces()).toHaveLength(1);
});
