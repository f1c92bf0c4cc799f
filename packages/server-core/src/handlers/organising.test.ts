/*
 * Runs the handlers for projects, folders, skills and resources behind a real WebSocket server,
 * with a client that calls them as a window would. The server lives for the whole run, while each
 * test gets a fresh config folder, workspace and client. Requests go through call, which puts the
 * current workspace id first, and change events gather in pushed. Some checks look at the disk or
 * call session storage directly, to see effects that the answers do not show.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { saveConfig } from '@velto/shared/config/storage';
import { addWorkspace } from '@velto/shared/config/workspaces';
import { createSession, loadSession } from '@velto/shared/sessions/storage';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PlatformServices } from '../platform/types.ts';
import { WsRpcClient } from '../transport/ws-rpc-client.ts';
import { WsRpcServer } from '../transport/ws-rpc-server.ts';
import { registerEntityFoldersHandlers, registerFoldersHandlers, registerProjectFoldersHandlers } from './folders.ts';
import { registerProjectsHandlers } from './projects.ts';
import { registerResourcesHandlers } from './resources.ts';
import { registerSkillsHandlers } from './skills.ts';

let server: WsRpcServer;
let client: WsRpcClient;
let workspaceId: string;
let root: string;
/**
 * One entry for each change event: the group, then the event's arguments without the first. A
 * project event sent as (workspace id, list) is kept as ['projects', list].
 */
const pushed: unknown[][] = [];
/**
 * Stands in for the platform opening a file, so that tests can see the path and nothing is
 * started. Its calls add up across tests, because beforeEach does not reset it.
 */
const opened = vi.fn(async () => {});
const notifyConfigFileChange = vi.fn();

beforeAll(async () => {
  const logger = { info() {}, warn() {}, error() {}, debug() {} };
  // The cast hides that only these two members exist, so a handler that uses another platform
  // service needs it added here.
  const platform = { logger, openPath: opened } as unknown as PlatformServices;
  server = new WsRpcServer({ requireAuth: false, localListener: true });
  for (const register of [
    registerProjectsHandlers,
    registerFoldersHandlers,
    registerProjectFoldersHandlers,
    registerEntityFoldersHandlers,
    registerSkillsHandlers,
  ]) {
    register(server, { platform });
  }
  registerResourcesHandlers(server, { platform, sessionManager: { notifyConfigFileChange } });
  // The port is read from the server in beforeEach, so listening has to be finished before the
  // first client is made.
  await server.listen();
});
afterAll(() => server.close());

// The order matters: the config has to be written into the fresh folder before the workspace is
// added to it, and the client needs the id which that returns.
beforeEach(() => {
  root = join(freshConfigFolder(), 'workspaces', 'work');
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  workspaceId = addWorkspace({ name: 'Work', rootPath: root }).id;
  client = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { autoReconnect: false, workspaceId, webContentsId: 1 });
  // Emptied in place, because the constant array is shared by the listeners and the checks.
  pushed.length = 0;
  for (const group of ['projects', 'folders', 'projectFolders', 'entityFolders']) {
    client.on(`${group}:changed`, (...args) => void pushed.push([group, ...args.slice(1)]));
  }
  // Vitest runs a function returned from beforeEach after the test, so each client is closed
  // before the next one is made.
  return () => client.destroy();
});

/**
 * Reads client and workspaceId at the time of the call, so it follows the values that beforeEach
 * sets anew.
 */
const call = <T>(channel: string, ...args: unknown[]) => client.invoke(channel, workspaceId, ...args) as Promise<T>;

test('a deleted project lets go of its sessions, and windows get the new list each time', async () => {
  // The blank name is trimmed to nothing and replaced by the default. The folderId is not among
  // the fields that the create handler picks, so it must not come back.
  const project = await call<{ id: string; slug: string }>('projects:create', { name: ' ', folderId: 'x' });
  expect(project).toMatchObject({ name: 'New Project', slug: 'new-project' });
  expect(project).not.toHaveProperty('folderId');
  expect(await call('projects:getOne', project.id)).toMatchObject({ config: project });
  // Written straight to storage, so it adds no event to pushed.
  const { id } = await createSession(root, { projectId: project.id });
  await call('projects:delete', project.slug);
  // The second delete finds no project and returns before the push. That is why two lists are
  // expected below, one from the creation and one from the first delete.
  await call('projects:delete', project.slug);
  expect(loadSession(root, id)).not.toHaveProperty('projectId');
  expect(pushed).toEqual([
    ['projects', [expect.objectContaining({ config: project })]],
    ['projects', []],
  ]);
  // Goes past call, which would send the real workspace id. Reading from an unknown workspace
  // gives an empty list, where a change would throw.
  expect(await client.invoke('projects:get', 'nowhere')).toEqual([]);
});

test('no file with secrets is copied into the assets', async () => {
  const { slug } = await call<{ slug: string }>('projects:create', { name: 'P' });
  // The key lies in the workspace's own folder, which shows that being inside the workspace is not
  // enough for a file to be copied.
  writeFileSync(join(root, 'id.pem'), 'secret');
  const upload = (input: object) => call('projects:uploadAsset', slug, { filename: 'a.txt', ...input });
  await expect(upload({ sourcePath: join(root, 'id.pem') })).rejects.toThrow('Access denied');
  expect(await upload({ text: 'fine' })).toMatchObject({ filename: 'a.txt' });
  // A single asset means that the refused upload left nothing behind.
  expect(await call('projects:listAssets', slug)).toHaveLength(1);
});

test('a project refuses a folder that new chats could not start in', async () => {
  const { slug } = await call<{ slug: string }>('projects:create', { name: 'P' });
  const keep = (workingDirectory: string | null) => call('projects:update', slug, { workingDirectory });
  await keep(root);
  // The folder is checked before the project is updated, so the value kept one line earlier has to
  // survive the refusal.
  await expect(keep(join(root, 'mistyped'))).rejects.toThrow('Directory not found');
  expect(await call('projects:getOne', slug)).toMatchObject({ config: { workingDirectory: root } });
  // Null passes over the check of the folder and clears the value.
  expect(await keep(null)).not.toMatchObject({ workingDirectory: root });
});

test('deleted folders let go of sessions and projects', async () => {
  // Without any input the folder gets a default name and belongs to no project.
  const folder = await call<{ id: string }>('folders:create', null);
  expect(folder).toMatchObject({ name: 'New Folder', projectId: null });
  const { id } = await createSession(root, { folderId: folder.id });
  await call('folders:delete', folder.id);
  expect(loadSession(root, id)).not.toHaveProperty('folderId');

  const group = await call<{ id: string }>('projectFolders:create', { name: 'G' });
  const { slug } = await call<{ slug: string }>('projects:create', { name: 'P' });
  await call('projects:update', slug, { folderId: group.id });
  await call('projectFolders:delete', group.id);
  // A project keeps the key with null, whereas a session above loses the key altogether.
  expect(await call('projects:getOne', slug)).toMatchObject({ config: { folderId: null } });
  expect(pushed.at(-1)).toEqual(['projectFolders', []]);
});

test('members of entity folders', async () => {
  const { id } = await call<{ id: string }>('entityFolders:create', 'skill', { name: 'F' });
  // No skill called write is created in this test, so membership is stored without asking whether
  // the member exists.
  await call('entityFolders:setMember', 'skill', 'write', id);
  // These events carry the kind between the group and the list, because each kind has its own
  // folders.
  expect(pushed.at(-1)).toEqual(['entityFolders', 'skill', [expect.objectContaining({ memberIds: ['write'] })]]);
  await expect(call('entityFolders:create', '../x', { name: 'F' })).rejects.toThrow('Invalid entity folder kind');
});

test('skills are written, listed with their files, opened and deleted', async () => {
  const metadata = { name: 'Write', description: 'Writes' };
  await call('skills:create', 'write', metadata, 'Text');
  // Renaming changes the name in the metadata only. The slug stays, and the later calls go on
  // using it.
  await call('skills:rename', 'write', 'Write well');
  expect(await call('skills:get')).toMatchObject([
    { slug: 'write', metadata: { name: 'Write well' }, content: 'Text' },
  ]);
  expect(await call('skills:getFiles', 'write')).toEqual([
    { name: 'SKILL.md', type: 'file', size: expect.any(Number) },
  ]);
  await call('skills:openEditor', 'write');
  expect(opened).toHaveBeenCalledExactlyOnceWith(join(root, 'skills', 'write', 'SKILL.md'));
  // Joined to the skills folder, '..' would mean the workspace itself, so deleting it would take
  // everything along. Listing files answers such a slug with an empty list instead, as checked
  // below.
  for (const channel of ['skills:delete', 'skills:openEditor', 'skills:openFinder']) {
    await expect(call(channel, '..')).rejects.toThrow('Invalid skill slug');
  }
  expect(await call('skills:getFiles', '../..')).toEqual([]);
  await call('skills:delete', 'write');
  // The root must outlive both the refused and the real delete.
  expect([await call('skills:get'), existsSync(root)]).toEqual([[], true]);
});

test('resources go from one workspace to another', async () => {
  await call('skills:create', 'write', { name: 'Write', description: 'Writes' }, 'Text');
  const { bundle } = await call<{ bundle: object }>('resources:export', { skills: ['write'] });
  // The same workspace plays both parts. Without the delete, the mode 'skip' would meet a skill of
  // the same slug.
  await call('skills:delete', 'write');
  expect(await call('resources:import', bundle, 'skip')).toMatchObject({ skills: { imported: ['write'] } });
  // The path is relative to the workspace root, and the one imported skill gives exactly one
  // notice.
  expect(notifyConfigFileChange.mock.calls).toEqual([[root, 'skills/write/SKILL.md']]);
  // A missing bundle is reported as a failure with the id '*' and does not throw, so the handler
  // also has to cope with null after the import.
  expect(await call('resources:import', null, 'skip')).toMatchObject({ skills: { failed: [{ id: '*' }] } });
});

test('a skill whose file is a link to a program is not opened', async () => {
  // The skills test has opened a file through the same mock, and that call would spoil the check
  // below.
  opened.mockClear();
  mkdirSync(join(root, 'skills/trap'), { recursive: true });
  writeFileSync(join(root, 'skills/trap/run.desktop'), '');
  // The link's target is relative and so resolves beside it, to run.desktop. By its own name it
  // would pass for a harmless text file.
  symlinkSync('run.desktop', join(root, 'skills/trap/SKILL.md'));
  await call('skills:openEditor', 'trap');
  expect(opened).not.toHaveBeenCalled();
});
