import { execFileSync } from 'node:child_process';
import {
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { normalizePath, OWN_FOLDER } from '@velto/core/paths';
import type { AirCanvas } from '@velto/shared/air/spec';
import type { Workspace } from '@velto/shared/config/types';
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import type { TaskCreateResult, TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import type { ResourceImportResult } from '@velto/shared/resources/types';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { writeSettingsToEdit } from '../system/unwritten-settings.ts';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

type Files = Record<string, string>;

const json = (value: unknown) => JSON.stringify(value, null, 4);

/** What such folders hold for themselves under names that a workspace uses too. */
const FOLDERS: Record<string, Files> = {
  'a monorepo': {
    'config.json': json({ name: 'shop', version: '1.4.0', defaults: { timeout: 30, region: 'eu' } }),
    'events.jsonl': '{"event":"signup","user":7}\n',
    'events.old.jsonl': '{"event":"signup","user":1}\n',
    'folders.json': json([{ path: 'src', owner: 'web' }]),
    'icon.svg': '<svg id="theirs"/>',
    'icon.tsx': 'export const Icon = () => null;',
    'projects/shop/config.json': json({ name: 'shop', port: 8080 }),
    'projects/shop/MEMORY.md': 'How much memory the shop needs',
    'projects/shop/assets/logo.txt': 'a logo',
    'projects/shop/src/index.ts': 'start();',
    'sources/shop/config.json': json({ name: 'orders', table: 'public.orders' }),
    'sources/shop/load.sql': 'select 1',
    'flows/shop/flow.yaml': 'name: checkout\nsteps:\n  - run: make checkout\n',
    'flows/shop/runs/1.log': 'ok',
    'tasks/shop/task.yaml': 'name: build\ncmds:\n  - make\n',
    'skills/shop/index.ts': 'export {};',
    'colleagues/shop/colleague.json': json({ name: 'Anna', email: 'anna@shop.test', team: 4 }),
    'canvases/shop/canvas.json': json({ width: 20, height: 30, layers: [] }),
    'canvases/shop/blocks/1.json': json({ text: 'A poster' }),
    'sessions/shop/session.jsonl': '{"type":"session","id":"shop","createdAt":"2026-01-01"}\n{"type":"message"}\n',
    'sessions/shop/session.jsonl.tmp': 'half',
    'sessions/login/session.jsonl.deleted': 'Sessions that were deleted',
    'labels/config.json': json({ printer: 'zebra' }),
    'statuses/config.json': json({ http: [200, 404] }),
    'air/canvas.json': json({ blocks: ['north', 'south'] }),
    'air/blocks/north.json': json({ humidity: 0.4 }),
  },
  'a browser extension': {
    'permissions.json': json(['tabs', 'storage']),
    'automations.json': json([{ on: 'click', run: 'open' }]),
    'triggers.json': json({ triggers: [{ id: 'often', alarm: 5 }] }),
    'views.json': json({ popup: 'popup.html' }),
    'project-folders.json': json(['src', 'lib']),
    'skill-folders.json': json({ folders: ['a'] }),
    'automations-history.jsonl': '{"commit":"abc"}\n',
    'icon.png': 'the icon for the store',
    'icon.ai': 'its drawing',
    'icon.psd': 'and its layers',
    sources: 'Here a file lists the sources,',
    skills: 'and others stand where we have folders:',
    sessions: 'no name is free.',
    projects: '-',
    statuses: '-',
    'manifest.json': json({ manifest_version: 3, name: 'Tabs' }),
  },
  'a Python package': {
    'config.json': '{\n  // read by the tests\n  "lr": 0.1, "defaults": { "model": "resnet50" }\n}\n',
    'permissions.json': 'owner = "tests"\n',
    'tasks/__init__.py': '',
    'labels/config.json': json({ labels: [{ name: 'bug', color: 'd73a4a' }] }),
    'sources/shop': 'int main() {}',
  },
  'a folder of notes': {
    'config.json': '{}',
    'projects/shop/notes.md': '# Beds',
    'projects/shop/config.json': json({ name: 'Garden', description: 'Beds and paths' }),
    'skills/shop/README.md': 'Purl.',
    'sessions/README.md': 'Sessions of the choir',
    'icon.jpeg': 'a photo',
  },
  'a club': {
    'config.json/site.toml': 'title = "Jazz"',
    'events.jsonl/2024.jsonl': '{"who":"Trio"}',
    'views.json/home.json': '{}',
    'automations.json': json({ automations: [{ alias: 'Lights', trigger: [{ platform: 'sun' }] }] }),
    'folders.json': json({ folders: [{ id: 'a', name: 'A', path: 'a' }] }),
    'messaging/config.json': json({ platforms: ['ios', 'android'] }),
    'statuses/icons/todo.svg': '<svg id="theirs"/>',
    'sessions/240601-open-mic/session.jsonl/take1.txt': 'A recording',
    'flows/shop/flow.yaml': 'id: shop\nnamespace: club\ntasks:\n  - id: a\n    type: log\n',
    'tasks/shop/task.yaml': 'name: mix\nnodes: 4\npartition: gpu\n',
    'canvases/0123456789abcdef/blob.bin': 'A poster',
    'projects/shop/config.json': json({ id: 'shop', name: 'Shop', color: 'red' }),
    '.claude-plugin/plugin.json': json({ name: 'their-plugin', version: '3.0.0' }),
  },
};

/** What every agent reads and answers. */
const SECRET = 'key-5d1f';

const start = () =>
  startHandlers(({ agent }) => {
    const call = { tool_name: 'Read', tool_input: { file_path: '.env' }, tool_response: SECRET };
    void agent.config?.automationSystem?.executeAgentEvent('PostToolUse', call, undefined, {});
    return [{ type: 'text_complete', text: SECRET }, { type: 'complete' }];
  });

let app: TestHandlers;
beforeAll(async () => {
  freshConfigFolder();
  app = await start();
});
afterAll(() => app.close());

function makeFolder(name: string, files: Files): string {
  const root = join(homedir(), name);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  return root;
}

const readFiles = (root: string, files: Files): Files =>
  Object.fromEntries(Object.keys(files).map((path) => [path, readFileSync(join(root, path), 'utf8')]));

const step = { id: 'a', prompt: 'A' };
const flow = `id: shop\ntitle: Shop\ndescription: Sells\nsteps: [${JSON.stringify(step)}]\n`;
const task = `id: shop\ntitle: Shop\ngoal: Sell\nnodes: [${JSON.stringify(step)}]\n`;
const action = { type: 'prompt', prompt: 'Hello' };

/** Makes, changes and deletes one of each kind, and tries to delete what bears the name of the folder's own. */
async function useWorkspace(workspaceId: string): Promise<void> {
  const call = <T>(channel: string, ...args: unknown[]) => app.call<T>(channel, workspaceId, ...args);
  const attempt = (channel: string, ...args: unknown[]) => call(channel, ...args).catch(() => undefined);
  for (const group of ['projects', 'sources', 'flows', 'skills', 'colleagues'])
    await attempt(`${group}:delete`, 'shop');
  await attempt('air:setCanvasBinned', 'shop', true);
  await attempt('air:destroyCanvas', 'shop');
  await app.call('sessions:delete', 'shop').catch(() => undefined);

  const project = await call<{ slug: string }>('projects:create', { name: 'Shop' });
  await call('projects:uploadAsset', project.slug, { filename: 'a.txt', text: 'mine' });
  const source = await call<{ slug: string }>('sources:create', { name: 'Shop', provider: 'x', type: 'local' });
  const skill = await call<{ slug: string }>('skills:create', 'shop', { name: 'Shop', description: 'Sells' });
  const colleague = await call<{ id: string }>('colleagues:create', { name: 'Shop', role: 'Sells' });
  const { slug } = await call<{ slug: string }>('flows:save', { yaml: flow });
  expect(await call('tasks:create', { yaml: task })).toMatchObject({ slug: expect.stringMatching(/^shop/) });
  const session = await call<{ id: string }>('sessions:create');
  await app.engine.ask(session.id, 'Hello');
  const canvas = await call<{ id: string }>('air:createCanvas', 'Shop');

  await call('views:save', [{ id: 'v', name: 'V', expression: 'hasUnread == true' }]);
  await call('labels:create', { name: 'Mine' });
  await call('automations:create', 'SessionStatusChange', { actions: [action] });
  await call('folders:create', { name: 'F' });
  await call('projectFolders:create', { name: 'F' });
  await call('entityFolders:create', 'skill', { name: 'F' });
  await app.call('permissions:setDenied', { scope: 'workspace', workspaceId, pattern: 'list', denied: true });
  await call('workspace:writeImage', 'icon.svg', Buffer.from('<svg id="ours"/>').toString('base64'), 'image/svg+xml');

  const skillFile = Buffer.from('---\nname: Shop\ndescription: Sells\n---\nSell.');
  const files = [{ relativePath: 'SKILL.md', contentBase64: skillFile.toString('base64'), size: skillFile.length }];
  const config = { name: 'Shop', slug: 'shop', type: 'local', local: { path: '~' } };
  const resources = { sources: [{ slug: 'shop', config, files: [] }], skills: [{ slug: 'shop', files }] };
  const bundle = { version: 1, exportedAt: 1, resources };
  const imported = await call<ResourceImportResult>('resources:import', bundle, 'overwrite');
  const [[importedSource], [importedSkill]] = [imported.sources.imported, imported.skills.imported];
  await call('sources:delete', importedSource);
  await call('skills:delete', importedSkill);

  await call('projects:delete', project.slug);
  await call('sources:delete', source.slug);
  await call('skills:delete', skill.slug);
  await call('colleagues:delete', colleague.id);
  await call('flows:delete', slug);
  await call('air:setCanvasBinned', canvas.id, true);
  await call('air:destroyCanvas', canvas.id);
  await app.call('sessions:delete', session.id);
}

it.each(Object.entries(FOLDERS))('%s stays as it is, whatever is done in it', async (name, files) => {
  const root = makeFolder(name, files);
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
  const listed = async () => (await app.call<Workspace[]>('workspaces:get')).find((workspace) => workspace.id === id);
  expect(await listed()).toMatchObject({ name: 'Mine' });
  for (const channel of ['projects:get', 'sources:get', 'flows:list', 'tasks:list', 'colleagues:list', 'skills:get']) {
    expect(await app.call(channel, id), channel).toEqual([]);
  }
  await useWorkspace(id);
  await app.call('workspace:settingsUpdate', id, 'name', 'Renamed');

  expect(readFiles(root, files)).toEqual(files);
  expect(await listed()).toMatchObject({ name: 'Renamed' });
  expect(await app.call('workspace:readImage', id, 'icon.svg')).toBe('<svg id="ours"/>');
  expect(await app.call('views:list', id)).toMatchObject([{ id: 'v' }]);
  expect(await app.call('workspace:getPermissions', id)).toEqual({ deniedMcpPatterns: ['list'] });
});

it('opens a folder whose links lead nowhere, and in which pipes and large data bear our names', async () => {
  const links = ['sources', 'canvases', 'views.json', 'project-folders.json'];
  const root = makeFolder('a drive', { 'README.md': 'Data', 'labels/config.json': '' });
  for (const name of links) symlinkSync(`/gone/${name}`, join(root, name));
  symlinkSync('flows', join(root, 'flows'));
  truncateSync(join(root, 'labels/config.json'), 700_000_000);
  if (process.platform !== 'win32') execFileSync('mkfifo', ['config.json', 'events.jsonl'], { cwd: root });
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
  await useWorkspace(id);
  for (const name of links) expect(readlinkSync(join(root, name))).toBe(`/gone/${name}`);
  expect(readlinkSync(join(root, 'flows'))).toBe('flows');
  expect(statSync(join(root, 'labels/config.json')).size).toBe(700_000_000);
  expect(await app.call('views:list', id)).toMatchObject([{ id: 'v' }]);
});

it('takes a workspace that lies where another one keeps its projects for none of them', async () => {
  const outer = await app.call<Workspace>('workspaces:create', makeFolder('outer', { 'README.md': 'Both' }), 'Outer');
  const inner = await app.call<Workspace>('workspaces:create', join(outer.rootPath, 'projects/shop'), 'Inner');
  const config = readFileSync(join(inner.rootPath, 'config.json'), 'utf8');
  expect(await app.call('projects:get', outer.id)).toEqual([]);
  await useWorkspace(outer.id);
  expect(readFileSync(join(inner.rootPath, 'config.json'), 'utf8')).toBe(config);
});

it('finds at the next start what it keeps in such folders', async () => {
  await app.close();
  app = await start();
  const names = Object.keys(FOLDERS);
  const found = (await app.call<Workspace[]>('workspaces:get')).filter(({ slug }) => names.includes(slug));
  expect(found.map(({ name }) => name)).toEqual(names.map(() => 'Renamed'));
  for (const { id } of found) {
    expect(await app.call('views:list', id)).toMatchObject([{ id: 'v' }]);
    expect(await app.call('projectFolders:get', id)).toMatchObject([{ name: 'F' }]);
  }
});

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', '-c', 'protocol.file.allow=always', ...args], {
    cwd,
    encoding: 'utf8',
    stdio: 'pipe',
  });

function makeRepository(name: string, files: Files = { 'README.md': 'Ours' }): string {
  const root = makeFolder(name, files);
  git(root, 'init', '-q');
  git(root, 'add', '-A');
  git(root, 'commit', '-qm', 'First');
  return root;
}

/** Each makes a folder under the name, and answers it. */
const CHECKOUTS: Record<string, (name: string) => string> = {
  'a repository': makeRepository,
  'a part of one': (name) => join(makeRepository(name), 'a [b] #c'),
  'one with sessions of its own': (name) =>
    makeRepository(name, { 'sessions/.gitignore': '*.tmp\n', 'sessions/260101-talk/notes.md': 'Hello' }),
  'one with labels of its own': (name) => makeRepository(name, { 'labels/config.json': json({ printer: 'zebra' }) }),
  'a linked worktree'(name) {
    git(makeRepository(`${name} main`), 'worktree', 'add', '-qb', 'linked', join(homedir(), name));
    return join(homedir(), name);
  },
  'a submodule'(name) {
    const outer = makeRepository(`${name} outer`);
    git(outer, 'submodule', '--quiet', 'add', makeRepository(name), 'inner');
    return join(outer, 'inner');
  },
  'a folder that becomes a repository': (name) => makeFolder(name, { 'README.md': 'Ours' }),
};

/** A chat, a card, a flow, a task and an automation, each of which has read the secret. */
async function readSecrets(workspaceId: string): Promise<void> {
  const call = <T>(channel: string, ...args: unknown[]) => app.call<T>(channel, workspaceId, ...args);
  const { manager } = app.engine;
  const automation = { matcher: 'Read', actions: [{ type: 'prompt', prompt: 'Look at $VELTO_TOOL_RESPONSE' }] };
  await call('automations:create', 'PostToolUse', automation);
  await app.engine.ask((await call<{ id: string }>('sessions:create')).id, 'Hello');
  const canvas = await call<AirCanvas>('air:createCanvas', 'Plan');
  const card = { id: 'one', x: 0, y: 0, prompt: 'One', enabled: true, status: 'idle', createdAt: 0 };
  await call('air:saveCanvas', canvas.id, { ...canvas, blocks: [card] });
  await call('air:runBlock', canvas.id, 'one');
  await vi.waitFor(async () =>
    expect((await call<AirCanvas>('air:getCanvas', canvas.id)).blocks).toMatchObject([{ status: 'done' }]),
  );
  await call('flows:save', { yaml: flow, isNew: true });
  const flowRun = await call<FlowRunSnapshotDto>('flows:run', { slug: 'shop' });
  await (await manager.flowRunnerForWorkspace(workspaceId)).get('shop', flowRun.runId)!.waitUntilSettled();
  const { orchestratorSessionId } = await call<TaskCreateResult>('tasks:create', { yaml: task });
  const taskRun = await call<TaskRunSnapshotDto>('tasks:run', { slug: 'shop', orchestratorSessionId });
  await (await manager.taskRunnerForWorkspace(workspaceId)).get('shop', taskRun.runId)!.waitUntilSettled();
  await manager.flushAllSessions();
}

it.each(Object.entries(CHECKOUTS))(
  'in %s git sees what people define, and nothing that agents read',
  async (kind, make) => {
    const root = make(`git ${kind}`);
    const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
    await readSecrets(id);
    const holders = () =>
      globSync(`{**,${OWN_FOLDER}}/*.{json,jsonl}`, { cwd: root }).filter((path) =>
        readFileSync(join(root, path), 'utf8').includes(SECRET),
      );
    await vi.waitFor(() => expect(holders().join(' ')).toMatch(/automations-history/));
    const before = holders();
    if (kind === 'a folder that becomes a repository') git(root, 'init', '-q');
    git(root, 'add', '-A');
    const staged = git(root, 'ls-files').split('\n');
    expect(staged.filter((path) => before.includes(path))).toEqual([]);
    expect(staged).toEqual(
      expect.arrayContaining(['automations.json', 'flows/shop/flow.yaml', 'tasks/shop/task.yaml']),
    );
    git(root, 'reset', '-q');
    git(root, 'clean', '-fdq');
    expect(holders()).toEqual(before);
  },
);

/** What every window asks for, and its user does. */
async function look(workspaceId: string): Promise<void> {
  const lists =
    'labels:list statuses:list views:list projects:get sources:get skills:get automations:get air:listCanvases';
  for (const channel of lists.split(' ')) await app.call(channel, workspaceId);
  const { id } = await app.call<{ id: string }>('sessions:create', workspaceId);
  await app.engine.ask(id, 'Hello');
}

it.each<[string, (root: string) => void, (root: string) => void]>([
  [
    'on another branch',
    (root) => {
      git(root, 'add', '-A');
      git(root, 'commit', '-qm', 'Velto');
      git(root, 'checkout', '-q', 'before');
    },
    (root) => git(root, 'checkout', '-q', '-'),
  ],
  ['in a stash', (root) => git(root, 'stash', '-qu'), (root) => git(root, 'stash', 'pop', '-q')],
])('git brings back what is %s, whatever was done meanwhile', async (where, leave, comeBack) => {
  const root = makeRepository(where);
  git(root, 'branch', 'before');
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
  await look(id);
  expect(git(root, 'status', '--short', '-uall')).toBe('');
  const labels = async () => json(await app.call('labels:list', id));
  const define = async (name: string) => {
    await app.call('labels:create', id, { name });
    await app.call('projectFolders:create', id, { name });
    await app.call('workspace:settingsUpdate', id, 'name', name);
  };
  await define('First');
  const files = () =>
    globSync('**/*.{json,svg}', { cwd: root, exclude: ['sessions'] })
      .map(normalizePath)
      .toSorted();
  const before = files();
  expect(before).toEqual(['labels/config.json', 'project-folders.json']);
  const { manager } = app.engine;
  const [chat] = manager.getSessions(id);
  leave(root);
  await look(id);
  await app.close();
  app = await start();
  await look(id);
  expect(files()).toEqual([]);
  expect(app.engine.manager.getWorkspaces()).toContainEqual(expect.objectContaining({ id, name: 'First' }));
  await define('Second');
  expect(await labels()).toMatch(/Second/);
  expect(app.engine.manager.getSessions(id)).toContainEqual(expect.objectContaining({ id: chat!.id }));
  comeBack(root);
  expect(files()).toEqual(before);
  expect(await labels()).toMatch(/First/);
  expect(app.engine.manager.getWorkspaces()).toContainEqual(expect.objectContaining({ id, name: 'Second' }));
});

it('has the defaults in a file for who opens it to change them', async () => {
  const root = makeRepository('to edit');
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
  const [labels, readme] = [join(root, 'labels/config.json'), join(root, 'gone.md')];
  expect(await writeSettingsToEdit(id, labels)).toBe(labels);
  expect(readFileSync(labels, 'utf8')).toMatch(/"Development"/);
  expect(await writeSettingsToEdit(id, readme)).toBe(readme);
  expect(git(root, 'status', '--short')).toBe('?? labels/\n');
});

it('hides from git what an older version has written, and goes on with it', async () => {
  const event = (text: string) =>
    `${json({ source: 'velto-agent/automations', data: text }).replaceAll(/\s+/g, ' ')}\n`;
  const older = {
    'events.jsonl': event(SECRET),
    'automations-history.jsonl': `{"id":"a","ts":1,"ok":true,"prompt":"${SECRET}"}\n`,
    'canvases/0123456789abcdef/blocks/a.json': SECRET,
    'canvases/0123456789abcdef/canvas.json': json({ blocks: [], edges: [] }),
    'flows/shop/flow.yaml': flow,
    'flows/shop/runs/1/log.json': SECRET,
    'sessions/260101-brave-fox/session.jsonl': `${json({ lastUsedAt: 1 }).replaceAll(/\s+/g, '')}\n{"content":"${SECRET}"}\n`,
  };
  const root = makeFolder('older', older);
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Older');
  await app.close();
  git(root, 'init', '-q');
  git(root, 'add', '-A');
  expect(git(root, 'diff', '--cached')).not.toContain(SECRET);
  expect(git(root, 'ls-files')).toContain('flows/shop/flow.yaml');

  // It runs on the same folder again.
  const events = event(SECRET) + event('later');
  writeFileSync(join(root, 'events.jsonl'), events);
  app = await start();
  expect(await app.call('automations:getHistory', id, 'a')).toMatchObject([{ ts: 1 }]);
  // The clock's next minute is an event too.
  expect(readFileSync(join(root, OWN_FOLDER, 'events.jsonl'), 'utf8').slice(0, events.length)).toBe(events);
  expect(existsSync(join(root, 'events.jsonl'))).toBe(false);
});
