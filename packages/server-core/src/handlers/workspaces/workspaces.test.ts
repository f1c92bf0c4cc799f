/*
 * Drives the workspace requests through running handlers and checks the answers together with the
 * files on disk. The tests share one set of handlers, its first workspace and the home folder, so
 * they use folder names of their own and don't depend on an empty list of workspaces. Requests go
 * through call, while a second client is connected where pushed events matter.
 */
import { once } from 'node:events';
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { GLOBAL_AGENT_SKILLS_DIR } from '@velto/shared/skills/storage';
import { ACTING_FILES } from '@velto/shared/workspaces/acting-parts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { OWN_FOLDER } from '@velto/shared/workspaces/places';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

let handlers: TestHandlers;
let root: string;
const call = <T>(channel: string, ...args: unknown[]) => handlers.call<T>(channel, ...args);

beforeAll(async () => {
  // Has to come before the handlers start, so that they begin with a fresh config folder.
  freshConfigFolder();
  handlers = await startHandlers();
  root = handlers.engine.manager.getWorkspaces()[0]!.rootPath;
});
afterAll(() => handlers.close());

/**
 * Lists whatever has a name starting with "icon.", folders too, so that a test sees both leftovers
 * of an earlier icon and things that should have stayed.
 */
const icons = () => readdirSync(join(root, OWN_FOLDER)).filter((name) => name.startsWith('icon.'));
const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#336699' } })
    .png()
    .toBuffer();
/**
 * The picture travels as base64 text. A string such as an SVG is first turned into its UTF-8
 * bytes.
 */
const write = (name: string, bytes: Buffer | string, type = 'image/png') =>
  call(C.workspace.WRITE_IMAGE, handlers.engine.workspaceId, name, Buffer.from(bytes).toString('base64'), type);

it('keeps one icon of a workspace, and the old one when the new one is no use', async () => {
  await write('icon.svg', '<svg/>', 'image/svg+xml');
  expect(await call(C.workspace.READ_IMAGE, handlers.engine.workspaceId, 'icon.svg')).toBe('<svg/>');
  // A folder whose name looks like an icon's. Writing the next icon removes icon.svg but has to
  // leave this folder alone.
  mkdirSync(join(root, OWN_FOLDER, 'icon.folder'));
  await write('icon.png', await picture(512, 256));
  expect(icons().toSorted()).toEqual(['icon.folder', 'icon.png']);
  // The longer side is brought down to 256 and the shape is kept: 512 x 256 becomes 256 x 128.
  expect(await sharp(join(root, OWN_FOLDER, 'icon.png')).metadata()).toMatchObject({ width: 256, height: 128 });
  const small = await picture(200, 200);
  await write('icon.png', small);
  // At 200 x 200 nothing needs to shrink, so the file has to hold the very bytes that were sent,
  // not a newly encoded picture.
  expect(readFileSync(join(root, OWN_FOLDER, 'icon.png')).equals(small)).toBe(true);
  // The bytes are a good PNG; the extension alone decides here.
  await expect(write('icon.ico', small)).rejects.toThrow('Invalid file type: .ico');
  // Its size can be read, but not the picture itself.
  await expect(write('icon.jpg', (await picture(600, 600)).subarray(0, -40))).rejects.toThrow();
  // Both refused writes came after icon.png was stored. An old icon may go only once the new one
  // has proved usable.
  expect(icons()).toContain('icon.png');
});

it('hands a window no icon with more pixels than it shows', async () => {
  writeFileSync(join(root, 'poster.png'), await picture(3000, 30));
  const address = await call<string>(C.workspace.READ_IMAGE, handlers.engine.workspaceId, 'poster.png');
  // The answer for a PNG is a data address, with the base64 text after its comma.
  const shown = Buffer.from(address.split(',')[1]!, 'base64');
  // The width shrinks from 3000 to 256, and the height with it: 30 * 256 / 3000 = 2.56, rounded to
  // 3.
  expect(await sharp(shown).metadata()).toMatchObject({ width: 256, height: 3 });
});

it('reads the icon of a skill that the user has in all workspaces', async () => {
  const folder = join(GLOBAL_AGENT_SKILLS_DIR, 'everywhere');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'icon.svg'), '<svg/>');
  // The path is written as if the skill lay in the workspace, though its folder is in the global
  // skills folder.
  const read = () => call(C.workspace.READ_IMAGE, handlers.engine.workspaceId, 'skills/everywhere/icon.svg');
  expect(await read()).toBe('<svg/>');
  rmSync(folder, { recursive: true });
  // A missing picture is answered with null, not with an error.
  expect(await read()).toBeNull();
});

it('reads an icon of a server in the own network, which has no certificate', async () => {
  const server = createServer((_, response) => response.setHeader('Content-Type', 'image/svg+xml').end('<svg/>'));
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const place = `http://127.0.0.1:${(server.address() as AddressInfo).port}/logo`;
  expect(await call(C.workspace.READ_IMAGE, handlers.engine.workspaceId, place)).toBe('<svg/>');
  // Connections that are kept alive would hold the server open after close, so they are cut as
  // well.
  server.close().closeAllConnections();
});

it('makes a folder a workspace, once', async () => {
  const folder = join(homedir(), 'project');
  // The spaces around the path have to be trimmed, or the root path below would differ.
  const created = await call<Workspace>(C.workspaces.CREATE, ` ${folder} `, 'Project');
  expect(created).toMatchObject({ name: 'Project', rootPath: folder });
  // The folder decides which workspace is meant: a second request for it keeps the id and takes
  // over the new name.
  expect(await call(C.workspaces.CREATE, folder, 'Renamed')).toMatchObject({ id: created.id, name: 'Renamed' });
  expect(await call(C.workspaces.CHECK_SLUG, 'project')).toMatchObject({ exists: false });
  // The same slug gives another answer here because the check looks in the folder that is passed
  // along, where "project" now exists.
  expect(await call(C.workspaces.CHECK_SLUG, 'project', homedir())).toMatchObject({ exists: true });
  // A file in the middle of the path, so that the folder below it can't be made.
  writeFileSync(join(homedir(), 'file'), '');
  await expect(call(C.workspaces.CREATE, join(homedir(), 'file', 'x'), 'No')).rejects.toThrow('not a directory');
});

it('works on the files of a folder that was opened as a workspace, and apart from those of a new one', async () => {
  const [opened, made] = ['repository', 'new'].map((name) => join(homedir(), name)) as [string, string];
  // Only this one of the two folders exists before it is made a workspace. That is the difference
  // the test is about.
  mkdirSync(opened);
  const open = async (folder: string) => (await call<Workspace>(C.workspaces.CREATE, folder, 'Work')).id;
  // The working directory that a new chat gets shows where the workspace sends its chats.
  const placeOfChats = async (id: string) => (await call<Session>(C.sessions.CREATE, id)).workingDirectory;
  expect(await placeOfChats(await open(made))).toBeUndefined();
  const id = await open(opened);
  expect(await placeOfChats(id)).toBe(opened);
  // As an earlier version has left it, which was opened some time after the folder was made.
  const { defaults, createdAt, ...config } = loadWorkspaceConfig(opened)!;
  // Without a stored working directory the folder has to be recognized by other signs. Here the
  // config claims to be five seconds younger than it is, as if the folder had been there before
  // it.
  const left = { ...config, createdAt: createdAt + 5000, defaults: { ...defaults, workingDirectory: undefined } };
  saveWorkspaceConfig(opened, left);
  expect(await placeOfChats(id)).toBe(opened);
  // Or in a new clone, to which its settings have come.
  mkdirSync(join(opened, '.git'));
  writeFileSync(join(opened, '.git/HEAD'), '');
  // Now the config claims to be older than the folder, so the times no longer speak for an opened
  // folder, and the .git folder has to.
  saveWorkspaceConfig(opened, { ...left, createdAt: createdAt - 5000 });
  expect(await placeOfChats(id)).toBe(opened);
  // An explicit null is the user's choice and has to win over the signs that gave the folder back
  // in the steps before.
  await call(C.workspace.SETTINGS_UPDATE, id, 'workingDirectory', null);
  expect(await placeOfChats(id)).toBeUndefined();
});

it('finds what a cloned folder would run as a workspace, and nothing in other projects', async () => {
  const folder = join(homedir(), 'cloned');
  const find = () => call(C.workspaces.FIND_ACTING_PARTS, folder);
  const add = (name: string, content = '{}') => {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  };
  // The folder doesn't exist yet, which counts as nothing found.
  expect(await find()).toEqual([]);
  // Names that other projects use too: files lying directly in the folders where a workspace keeps
  // one folder per entry, a plain file called flows, and a config without settings.
  for (const name of ['config.json', 'sources/main.c', 'sessions/README.md', 'tasks/build.yaml', 'flows']) add(name);
  expect(await find()).toEqual([]);
  // The file has to go, since a folder of the same name is needed for flows/a/flow.yaml.
  rmSync(join(folder, 'flows'));
  // The same file is now reported, because its defaults let the agent do everything without
  // asking.
  add('config.json', '{ "defaults": { "permissionMode": "allow-all" } }');
  const entries = `sources/a/config.json skills/a/SKILL.md colleagues/a/colleague.json sessions/a/session.jsonl
    flows/a/flow.yaml tasks/a/task.yaml canvases/a/canvas.json`.split(/\s+/);
  for (const name of [...ACTING_FILES, ...entries]) add(name);
  add('sessions/a/session.jsonl', '{ "id": "a", "workspaceRootPath": "~" }');
  // An entry is reported by its top folder: sources/a/config.json appears as "sources".
  const folders = entries.map((name) => name.split('/')[0]);
  // The order counts too: the config first, then the acting files, then the folders in the order
  // of the entries.
  expect(await find()).toEqual(['config.json', ...ACTING_FILES, ...folders]);
});

it('trusts a folder that was moved since it was opened, and no copy of it', async () => {
  const [folder, moved, copy] = ['own', 'moved', 'copy'].map((name) => join(homedir(), name)) as [
    string,
    string,
    string,
  ];
  await call(C.workspaces.CREATE, folder, 'Own');
  // Copied before the move, so that both folders hold the same files. What they contain can't be
  // what tells them apart.
  cpSync(folder, copy, { recursive: true });
  // Renaming keeps the folder itself and changes its path, while the copy is a new folder.
  renameSync(folder, moved);
  expect(await call(C.workspaces.FIND_ACTING_PARTS, moved)).toEqual([]);
  expect(await call(C.workspaces.FIND_ACTING_PARTS, copy)).toContain('config.json');
});

it('sends what happens in a workspace to the windows that are in it now', async () => {
  const other = await call<Workspace>(C.workspaces.CREATE, join(homedir(), 'other'), 'Other');
  const window = handlers.connect();
  const changed = vi.fn();
  window.on('labels:changed', changed);
  await window.invoke(C.window.SWITCH_WORKSPACE, other.id);
  expect(await window.invoke(C.window.GET_WORKSPACE)).toBe(other.id);
  // Made before the label in the other workspace, so that a wrongly sent event has had its chance
  // to arrive by the time the awaited one is seen.
  await call(C.labels.CREATE, handlers.engine.workspaceId, { name: 'Here' });
  await call(C.labels.CREATE, other.id, { name: 'There' });
  // The event is pushed apart from the answer to the call, so it may come later.
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith(other.id));
  expect(changed).not.toHaveBeenCalledWith(handlers.engine.workspaceId);
});

it('makes workspaces by name alone, as clients from elsewhere ask for them', async () => {
  const create = (name: string) => call<Workspace>(C.server.CREATE_WORKSPACE, name);
  // Made one after another, since the number in a slug depends on what exists already. The second
  // name gets "-1", and a name without a usable letter falls back to "workspace".
  const slugs = [await create(' My Project '), await create('My Project'), await create('日本語')].map(
    ({ slug }) => slug,
  );
  expect(slugs).toEqual(['my-project', 'my-project-1', 'workspace']);
  await expect(create(' ')).rejects.toThrow('Workspace name is required');
  expect(await call(C.server.GET_HEALTH)).toMatchObject({ status: 'ok' });
});

it('offers clients from elsewhere only the workspaces that it holds itself', async () => {
  const server = { url: 'wss://elsewhere.example', token: '', remoteWorkspaceId: 'there' };
  // The last argument makes this a workspace whose content lies on another server. It is stored
  // here, yet must not be offered further.
  const { id } = await call<Workspace>(C.workspaces.CREATE, join(homedir(), 'elsewhere'), 'Elsewhere', server);
  const offered = (await call<Workspace[]>(C.server.GET_WORKSPACES)).map((workspace) => workspace.id);
  expect(offered).toContain(handlers.engine.workspaceId);
  expect(offered).not.toContain(id);
});
