import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

let app: TestHandlers;
beforeAll(async () => {
  freshConfigFolder();
  app = await startHandlers();
});
afterAll(() => app.close());

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd, encoding: 'utf8', stdio: 'pipe' });

const [USUAL, OWN] = ['labels/config.json', '.velto-workspace/labels/config.json'];
const child = { id: 'child', name: 'Child' };
const labelsFile = (name: string) =>
  JSON.stringify({
    version: 1,
    labels: [
      { id: name.toLowerCase(), name },
      { id: 'both', name: 'Both', children: [child] },
    ],
  });

/** Its branch "velto" has labels in both places, and "before" has none. */
function makeRepository(name: string): string {
  const root = join(homedir(), name);
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  write('README.md', 'Ours');
  git(root, 'init', '-q', '-b', 'velto');
  git(root, 'add', '-A');
  git(root, 'commit', '-qm', 'First');
  git(root, 'branch', 'before');
  write(USUAL, labelsFile('Usual'));
  write(OWN, labelsFile('Own'));
  git(root, 'add', '-Af');
  git(root, 'commit', '-qm', 'Labels');
  return root;
}

const changes = (root: string) => git(root, 'status', '--short', '-uall');
const namesIn = (list: unknown) => Array.from(JSON.stringify(list).matchAll(/"name":"([^"]+)/g), ([, name]) => name);

it.each<[string, (root: string) => void, (root: string) => void]>([
  ['branch', (root) => git(root, 'checkout', '-q', 'before'), (root) => git(root, 'checkout', '-q', 'velto')],
  [
    'stash',
    (root) => {
      git(root, 'reset', '-q', 'before');
      git(root, 'stash', '-qu');
    },
    (root) => git(root, 'stash', 'pop', '-q'),
  ],
  [
    'part that was left out',
    (root) => git(root, 'sparse-checkout', 'set', '--no-cone', '/README.md'),
    (root) => git(root, 'sparse-checkout', 'disable'),
  ],
])(
  'labels made meanwhile lie in the way of no %s, and hold together with those that come back',
  async (kind, leave, comeBack) => {
    const root = makeRepository(`a ${kind}`);
    leave(root);
    const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
    const labels = async () => namesIn(await app.call('labels:list', id));
    await app.call('labels:create', id, { name: 'Meanwhile' });
    expect(changes(root)).toBe('');
    expect(await labels()).toEqual(expect.arrayContaining(['Development', 'Meanwhile']));
    comeBack(root);
    const read = () => [USUAL, OWN].map((path) => readFileSync(join(root, path), 'utf8'));
    expect(read()).toEqual([labelsFile('Usual'), labelsFile('Own')]);
    expect(await labels()).toEqual(['Usual', 'Both', 'Child', 'Own', 'Meanwhile']);
    await app.call('labels:delete', id, 'own');
    await app.call('labels:delete', id, 'meanwhile');
    expect(await labels()).toEqual(['Usual', 'Both', 'Child']);
  },
);

it('what was defined on two branches holds together once they are merged', async () => {
  const root = makeRepository('merged');
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
  const call = (channel: string, ...args: unknown[]) => app.call(channel, id, ...args);
  const define = async (name: string) => {
    await call('labels:create', { name });
    await call('views:save', [{ id: name, name, expression: 'hasUnread == true' }]);
    await call('projectFolders:create', { name });
    await call('automations:create', 'SessionStatusChange', { name, actions: [{ type: 'prompt', prompt: name }] });
    await app.call('permissions:setDenied', { scope: 'workspace', workspaceId: id, pattern: name, denied: true });
  };
  const lists = async () =>
    Promise.all(
      ['labels:list', 'views:list', 'projectFolders:get', 'automations:get', 'workspace:getPermissions'].map(
        async (channel) => JSON.stringify(await call(channel)),
      ),
    );
  await define('Here');
  expect(changes(root).split('\n')).toHaveLength(6);
  git(root, 'add', '-A');
  git(root, 'commit', '-qm', 'Here');
  git(root, 'checkout', '-q', 'before');
  await define('There');
  expect(changes(root)).toBe('');
  for (const list of await lists()) expect(list).not.toMatch(/Here/);
  git(root, 'merge', '-q', 'velto');
  expect(changes(root)).toBe('');
  for (const list of await lists()) expect(list).toMatch(/Here.*There/);
});

it('hides the picture of a workspace as its other settings, also where an older version has hidden less', async () => {
  const root = makeRepository('picture');
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
  writeFileSync(join(root, '.velto-workspace/.gitignore'), '/.gitignore\n/*.jsonl\n');
  await app.call('workspace:writeImage', id, 'icon.svg', Buffer.from('<svg/>').toString('base64'), 'image/svg+xml');
  expect(changes(root)).toBe('');
});

it('who was deleted is no change to the repository', async () => {
  const root = makeRepository('colleagues');
  const { id } = await app.call<Workspace>('workspaces:create', root, 'Mine');
  const colleague = await app.call<{ id: string }>('colleagues:create', id, { name: 'Shop', role: 'Sells' });
  await app.call('colleagues:delete', id, colleague.id);
  expect(changes(root)).toBe('');
});
