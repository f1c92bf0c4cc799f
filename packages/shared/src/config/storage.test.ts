import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { getCredentialManager } from '../credentials/manager.ts';
import { deleteSkill } from '../skills/storage.ts';
import { loadStatusConfig, saveStatusConfig } from '../statuses/store.ts';
import { getSetAsideFiles } from '../utils/disk/json-store.ts';
import { isValidWorkspace } from '../workspaces/config.ts';
import { backupConfigFile } from './backup.ts';
import { ensureFirstWorkspace } from './first-run.ts';
import { CONFIG_FILE, LAST_CONFIG_FILE } from './paths.ts';
import { setColorTheme } from './settings.ts';
import { clearAllConfig, loadStoredConfig, saveConfig } from './storage.ts';
import { addWorkspace, getWorkspaces } from './workspaces.ts';

let folder: string;
beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  folder = freshConfigFolder();
});
afterEach(() => {
  vi.useRealTimers();
});

const writeConfig = (text: string) => writeFileSync(CONFIG_FILE, text);
const readConfig = () => JSON.parse(readFileSync(CONFIG_FILE, 'utf8')) as Record<string, unknown>;
const unreadableCopies = () => readdirSync(folder).filter((name) => name.startsWith('config.json.unreadable-'));
const EMPTY = { workspaces: [], activeWorkspaceId: null };

it('gives a new user one workspace, complete and active', () => {
  const workspace = ensureFirstWorkspace()!;
  expect(workspace).toMatchObject({ name: 'My Workspace', slug: 'my-workspace' });
  expect(loadStoredConfig()?.activeWorkspaceId).toBe(workspace.id);
  expect(readdirSync(workspace.rootPath)).toEqual(
    expect.arrayContaining(['config.json', 'sources', 'sessions', 'skills', 'statuses', 'labels', '.claude-plugin']),
  );
  expect(ensureFirstWorkspace()).toBeUndefined();
});

describe('a file that cannot be used', () => {
  it.each(['', '{"workspaces": [', 'null', '{"workspaces": {}}', '{"theme": 1}'])(
    'reads as none and is kept when it is replaced: %s',
    (text) => {
      writeConfig(text);
      expect(loadStoredConfig()).toBeNull();
      saveConfig(EMPTY);
      expect(loadStoredConfig()).toEqual(EMPTY);
      expect(unreadableCopies().map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([text]);
      expect(getSetAsideFiles().at(-1)).toEqual({ path: CONFIG_FILE, copy: join(folder, unreadableCopies()[0]!) });
    },
  );

  it('loses only the entries that are broken, and those not without a copy', () => {
    const rootPath = join(folder, 'workspaces', 'good');
    writeConfig(JSON.stringify({ workspaces: [null, { id: 'a' }, { id: 'b', name: 'Good', rootPath }] }));
    const config = loadStoredConfig()!;
    expect(config.workspaces.map((entry) => entry.id)).toEqual(['b']);
    saveConfig(config);
    expect(unreadableCopies()).toHaveLength(1);
  });

  it('makes no copy of a good one', () => {
    saveConfig(EMPTY);
    saveConfig(EMPTY);
    expect(unreadableCopies()).toEqual([]);
  });
});

it('keeps keys it does not know, and paths portable', () => {
  const workspaces = [{ id: 'a', name: 'A', rootPath: '~/.velto/workspaces/a' }];
  writeConfig(JSON.stringify({ workspaces, activeWorkspaceId: 'gone', futureSetting: { a: 1 } }));
  const config = loadStoredConfig()!;
  expect(config.activeWorkspaceId).toBe('a');
  expect(config.workspaces[0]!.rootPath).toBe(join(folder, 'workspaces', 'a'));
  saveConfig(config);
  expect(readConfig()).toMatchObject({ futureSetting: { a: 1 }, workspaces });
});

it('restores a listed workspace that lost its config.json without touching its statuses', () => {
  const { rootPath } = ensureFirstWorkspace()!;
  const statuses = loadStatusConfig(rootPath);
  statuses.statuses[0]!.label = 'Some day';
  saveStatusConfig(rootPath, statuses);
  rmSync(join(rootPath, 'config.json'));
  loadStoredConfig();
  expect(isValidWorkspace(rootPath)).toBe(true);
  expect(loadStatusConfig(rootPath).statuses[0]!.label).toBe('Some day');
});

it('makes no stand-in for a workspace that went away, and deletes nothing there', async () => {
  const { rootPath } = ensureFirstWorkspace()!;
  loadStoredConfig();
  renameSync(rootPath, `${rootPath}-away`);
  loadStoredConfig();
  expect(existsSync(rootPath)).toBe(false);
  mkdirSync(join(rootPath, 'made-by-a-save'), { recursive: true });
  loadStoredConfig();
  await expect(deleteSkill(rootPath, 'notes')).rejects.toThrow('cannot be reached');

  rmSync(rootPath, { recursive: true });
  renameSync(`${rootPath}-away`, rootPath);
  await deleteSkill(rootPath, 'notes');
});

it.each([
  ['a new clone', mkdirSync],
  ['a new folder', () => {}],
])('takes %s for the workspace once its user has opened or made that', (_name, clone) => {
  saveConfig(EMPTY);
  const rootPath = join(folder, 'project');
  const { id } = addWorkspace({ name: 'Project', rootPath });
  loadStoredConfig();
  renameSync(rootPath, `${rootPath}-old`);
  clone(rootPath);
  loadStoredConfig();
  expect(isValidWorkspace(rootPath)).toBe(false);
  expect(addWorkspace({ name: 'Project', rootPath }).id).toBe(id);
  expect(isValidWorkspace(rootPath)).toBe(true);
});

describe('a start with a damaged file', () => {
  const connection = { slug: 'mine', name: 'Mine', models: ['a'] };
  const listed = (id: string) => ({ id, name: id, rootPath: join(folder, 'workspaces', id) });
  const whole = () => ({ workspaces: [listed('a'), listed('b')], llmConnections: [connection], theme: 'dark' });
  const cutOff = (text: string) => text.slice(0, text.length / 2);
  const damage: [string, (text: string) => string][] = [
    ['cut off', cutOff],
    ['empty', () => ''],
    ['zeros', (text) => '\0'.repeat(text.length)],
    ['with a comma too many', (text) => text.replace(']', ',]')],
    ['with a list of the wrong kind', (text) => JSON.stringify({ ...JSON.parse(text), workspaces: 'a' })],
    ['with connections of the wrong kind', (text) => JSON.stringify({ ...JSON.parse(text), llmConnections: {} })],
    ['with entries of the wrong kind', (text) => text.replace('"rootPath"', '"rootpath"').replace('["a"]', '"a"')],
  ];

  it.each(damage)('uses the newest backup that can be read, and says so: %s', (_name, spoil) => {
    const good = join(folder, 'config.json.bak-2026-05-02');
    writeFileSync(good, JSON.stringify(whole()));
    writeFileSync(join(folder, 'config.json.bak-2026-05-03'), cutOff(JSON.stringify(whole())));
    writeConfig(spoil(JSON.stringify(whole())));
    for (const day of [4, 5, 6, 7]) {
      vi.setSystemTime(new Date(2026, 4, day, 12));
      expect(ensureFirstWorkspace()).toBeUndefined();
      const { workspaces, ...others } = loadStoredConfig()!;
      expect(workspaces.map(({ id }) => id).toSorted()).toEqual(['a', 'b']);
      expect(others).toMatchObject({ llmConnections: [connection], theme: 'dark' });
      saveConfig({ workspaces, ...others });
    }
    expect(getSetAsideFiles().at(-1)).toMatchObject({ copy: join(folder, unreadableCopies()[0]!), backup: good });
    expect(unreadableCopies()).toHaveLength(1);
    expect(existsSync(good)).toBe(true);
  });

  it('keeps what was made since the backup of the day, before the next start as well', () => {
    ensureFirstWorkspace();
    const { id } = addWorkspace({ name: 'New', rootPath: join(folder, 'new') });
    writeConfig(cutOff(readFileSync(CONFIG_FILE, 'utf8')));
    expect(getWorkspaces().map((workspace) => workspace.id)).toContain(id);
    setColorTheme('dark');
    expect(readConfig()).toMatchObject({ workspaces: [{ name: 'My Workspace' }, { id }], colorTheme: 'dark' });
    expect(getSetAsideFiles().at(-1)).toMatchObject({ path: CONFIG_FILE, backup: LAST_CONFIG_FILE });
  });

  it('keeps what was changed since the backup in the sound part of the file', () => {
    writeFileSync(join(folder, 'config.json.bak-2026-05-02'), JSON.stringify(whole()));
    writeConfig(JSON.stringify({ ...whole(), workspaces: [listed('c')], llmConnections: 1, theme: 'light' }));
    ensureFirstWorkspace();
    expect(readConfig()).toMatchObject({ workspaces: [{ id: 'c' }], llmConnections: [connection], theme: 'light' });
  });
});

describe('backups', () => {
  it('hold no token, also those of earlier days', () => {
    const remote = { id: 'r', rootPath: join(folder, 'r'), remoteServer: { url: 'wss://x', token: 'secret "quoted"' } };
    const text = JSON.stringify({ workspaces: [remote], serverConfig: { enabled: true, port: 1, token: 'secret' } });
    writeFileSync(join(folder, 'config.json.bak-2024-01-01'), text);
    writeFileSync(CONFIG_FILE, text);
    saveConfig(loadStoredConfig()!);
    const names = readdirSync(folder).filter((name) => name.startsWith('config.json'));
    const texts = names.map((name) => readFileSync(join(folder, name), 'utf8'));
    expect(texts.map((kept) => JSON.parse(kept).serverConfig.port)).toEqual([1, 1, 1]);
    expect(texts.join()).not.toMatch(/secret|quoted/);
  });

  it('hold no token of a damaged file, nor does the copy that is set aside', () => {
    writeConfig('{"serverConfig": {"port": 1, "token": "secret"}, "workspaces": [{"remoteServer": {"token": "secr');
    saveConfig(EMPTY);
    expect(readFileSync(join(folder, unreadableCopies()[0]!), 'utf8')).toContain('"port": 1');
    const names = readdirSync(folder).filter((name) => name.startsWith('config.json'));
    expect(names.map((name) => readFileSync(join(folder, name), 'utf8')).join()).not.toContain('secr');
  });

  it('hold the file as it was at the first change of the day, for the last three days', () => {
    const others = ['config.json.bak-2024-1-01', 'config.json.bak-2024-01-01.old'];
    for (const name of others) writeFileSync(join(folder, name), '');
    for (const day of [1, 2, 3, 4]) {
      vi.setSystemTime(new Date(2026, 4, day, 12));
      writeConfig(JSON.stringify({ workspaces: [day] }));
      backupConfigFile();
      writeConfig('later');
      backupConfigFile();
    }
    const names = readdirSync(folder).filter((name) => name.includes('.bak-'));
    expect(names.toSorted()).toEqual([
      ...others.toSorted(),
      'config.json.bak-2026-05-02',
      'config.json.bak-2026-05-03',
      'config.json.bak-2026-05-04',
    ]);
    expect(readFileSync(join(folder, 'config.json.bak-2026-05-02'), 'utf8')).toBe('{"workspaces":[2]}');
  });
});

it('clears the configuration with its secrets, which do not come back', async () => {
  const credentials = getCredentialManager();
  await credentials.setApiKey('old-key');
  ensureFirstWorkspace();
  await clearAllConfig();
  await credentials.setLlmApiKey('new', 'new-key');
  expect(await credentials.getApiKey()).toBeNull();
  expect([CONFIG_FILE, join(folder, 'workspaces')].some((path) => existsSync(path))).toBe(false);
});
