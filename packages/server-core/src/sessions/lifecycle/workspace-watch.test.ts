/*
 * Runs an engine with a scripted agent on real folders and checks what it makes of changes from
 * outside: edited headers and settings, and workspaces that are removed, added again, copied,
 * moved or wiped by git. Each test gets a fresh config folder and engine. Tests that restart put
 * the new engine into the shared variable, so that the helpers and the closing at the end reach
 * the current one. Outcomes are read from events, from pushes to windows and from the files, which
 * need a flush before they show pending changes.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getSessionFilePath, getSessionPath } from '@velto/shared/sessions/paths';
import { addWorkspace, removeWorkspace } from '@velto/shared/config/workspaces';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { createSession, loadSession } from '@velto/shared/sessions/storage';
import { createSource } from '@velto/shared/sources/create';
import { getDefaultStatusConfig } from '@velto/shared/statuses/defaults';
import { createStatus } from '@velto/shared/statuses/operations';
import { STATUS_CONFIG_FILE } from '@velto/shared/statuses/store';
import { logPlaceOf } from '@velto/shared/workspaces/git-ignore';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { insist } from '@velto/test-kit/waiting';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startEngine, type TestEngine } from '../engine-fixture.ts';

let engine: TestEngine;
/**
 * Looked up anew at each call and throws once the list is empty, so tests that remove the
 * workspace read the folder beforehand.
 */
const root = () => engine.manager.getWorkspaces()[0]!.rootPath;
const start = () => startEngine(() => [{ type: 'text_complete', text: 'Fine' }, { type: 'complete' }]);

beforeEach(async () => {
  freshConfigFolder();
  engine = await start();
});
afterEach(() => engine.close());

/** As an editor or a script would. */
function editHeader(id: string, fields: object): void {
  const file = getSessionFilePath(root(), id);
  // The header is the first line of the file. Only that line is parsed and written anew, with the
  // given fields winning over the stored ones; the messages after it go back as they were.
  const [header = '', ...rest] = readFileSync(file, 'utf8').split('\n');
  writeFileSync(file, [JSON.stringify({ ...JSON.parse(header), ...fields }), ...rest].join('\n'));
}

it('shows what another program changes in a session, opened or not, and keeps it', async () => {
  // Written straight to storage, past the running engine. After the restart below both sessions
  // are known, but only the other one is opened.
  const { id: unopened } = await createSession(root());
  const { id: opened } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(opened, 'Hello');
  await engine.manager.flushAllSessions();
  await engine.close();
  engine = await start();
  await engine.manager.getSession(opened);
  const link = { sharedUrl: 'https://viewer.example/s/1', sharedId: '1', shareMode: 'full' };
  const shared = { name: 'From outside', labels: ['urgent'], isArchived: true, model: 'larger', kanbanColumn: 'done' };
  // The mode goes along with the other fields but must not be taken over: editing a file may not
  // lift a session to allow-all, as the last check demands.
  const changes = { ...shared, ...link, permissionMode: 'allow-all' };
  for (const id of [unopened, opened]) {
    const isTold = () => engine.events(id).some(({ type }) => type === 'name_changed');
    // The watcher takes up the folders of sessions one by one after its start, and may miss the first time.
    const edit = () => isTold() || editHeader(id, changes);
    await insist(edit, () => expect(isTold()).toBe(true));
    expect((await engine.heard('name_changed', id)).name).toBe('From outside');
    expect((await engine.heard('labels_changed', id)).labels).toEqual(['urgent']);
    expect((await engine.heard('session_model_changed', id)).model).toBe('larger');
    expect((await engine.heard('session_shared', id)).sharedUrl).toBe(link.sharedUrl);
    expect((await engine.heard('session_metadata_changed', id)).changes).toEqual({ kanbanColumn: 'done' });
    // A further turn makes the engine write the session itself. If it had only told the windows
    // and kept old values in memory, they would now replace the edit.
    await engine.ask(id, 'Hello again');
    await engine.manager.flushAllSessions();
    expect(loadSession(root(), id)).toMatchObject(shared);
    expect(engine.manager.getSessionPermissionModeState(id)!.permissionMode).not.toBe('allow-all');
  }
});

it.each([
  ['automations.json', 'automations:changed'],
  ['views.json', 'labels:changed'],
  ['permissions.json', 'permissions:defaultsChanged'],
])('tells the windows once that %s was changed', async (file, pushed) => {
  const count = (channel: string) => engine.pushes.filter((push) => push.channel === channel).length;
  engine.manager.setupConfigWatcher(root(), engine.workspaceId);
  writeFileSync(join(root(), file), '{}');
  await vi.waitFor(() => expect(count(pushed)).toBe(1));
});

it('sends the list of sources once for many new ones, with names that a window can show', async () => {
  const sources = join(root(), 'sources');
  // Each source is put together off to the side and then renamed into place, so that complete
  // folders arrive in a quick burst.
  const prepared = join(root(), 'prepared');
  const slugs = Array.from({ length: 30 }, (_, index) => `s${index}`);
  const config = { type: 'mcp', name: 'م'.repeat(100_000), tagline: 'م'.repeat(100_000) };
  for (const slug of slugs) {
    mkdirSync(join(prepared, slug), { recursive: true });
    writeFileSync(join(prepared, slug, 'config.json'), JSON.stringify(config));
  }
  engine.manager.setupConfigWatcher(root(), engine.workspaceId);
  for (const slug of slugs) renameSync(join(prepared, slug), join(sources, slug));
  const pushes = () => engine.pushes.filter(({ channel }) => channel === 'sources:changed');
  await vi.waitFor(() => expect(pushes().at(-1)?.args[1]).toHaveLength(slugs.length));
  // Thirty folders arrive, so fewer than ten pushes means that changes are gathered instead of
  // being sent one by one.
  expect(pushes().length).toBeLessThan(10);
  // In full, 30 sources with a name and a tagline of 100,000 letters each would make 6,000,000
  // characters. To stay below 200,000, each may take less than about 6,700, so long texts have to
  // be cut.
  expect(JSON.stringify(pushes().at(-1)).length).toBeLessThan(200_000);
});

it('sends the sources again when the rules of one were changed', async () => {
  const countPushes = () => engine.pushes.filter(({ channel }) => channel === 'sources:changed').length;
  engine.manager.setupConfigWatcher(root(), engine.workspaceId);
  const { slug } = await createSource(root(), { name: 'CRM', provider: 'crm', type: 'local', local: { path: '/' } });
  await vi.waitFor(() => expect(countPushes()).toBeGreaterThan(0));
  // Making the source causes pushes of its own. They are awaited first, so that the count can then
  // rise through the rules.
  const before = countPushes();
  writeFileSync(join(root(), 'sources', slug, 'permissions.json'), '{}');
  await vi.waitFor(() => expect(countPushes()).toBeGreaterThan(before));
});

it('shows the sessions of a workspace that was taken off the list and added again', async () => {
  const { manager, workspaceId } = engine;
  const { id } = await manager.createSession(workspaceId);
  const folder = root();
  await removeWorkspace(workspaceId);
  const again = addWorkspace({ name: 'Again', rootPath: folder });
  // A session still in the registry is matched by its root path and handed to the workspace with
  // the new id; otherwise it would stay listed under the old one.
  manager.openWorkspace(again);
  expect(again.id).not.toBe(workspaceId);
  expect(manager.getSessions(again.id).map((session) => session.id)).toEqual([id]);
  writeFileSync(join(folder, 'automations.json'), '{}');
  const told = () => engine.pushes.findLast(({ channel }) => channel === 'automations:changed')?.target;
  // The folder is the same as before, so a watch still tied to the old id would address a
  // workspace that is no longer on the list.
  await vi.waitFor(() => expect(told()).toEqual({ to: 'workspace', workspaceId: again.id }));
});

it('saves changes to a chat whose deleted folder was put back', async () => {
  const { manager, workspaceId } = engine;
  const { id } = await manager.createSession(workspaceId);
  const folder = getSessionPath(root(), id);
  const backup = join(root(), 'backup');
  cpSync(folder, backup, { recursive: true });
  await manager.deleteSession(id);
  cpSync(backup, folder, { recursive: true });
  // Loading the workspace again also forgets that this path was deleted. Without that, the flag
  // set next would never reach the disk.
  manager.openWorkspace(manager.getWorkspaces()[0]!);
  await manager.flagSession(id);
  await manager.flushAllSessions();
  expect(loadSession(root(), id)).toMatchObject({ isFlagged: true });
});

it('shows the sessions of a copied workspace beside those of the original, now and after a restart', async () => {
  const { id: parent } = await engine.manager.createSession(engine.workspaceId, { name: 'Parent' });
  await engine.manager.createSession(engine.workspaceId, { name: 'Child', parentSessionId: parent });
  // The parent now works in its own folder, a path that holds both the root and the id. In the
  // copy both are different, so both have to be replaced.
  await engine.manager.updateWorkingDirectory(parent, getSessionPath(root(), parent));
  await engine.ask(parent, 'Hello');
  // Gives the original a backend session, so that there is something which the copy must not carry
  // on.
  engine.agents[0]!.config!.onSdkSessionIdUpdate!('backend-1');
  await engine.manager.flushAllSessions();
  const copy = `${root()} copy`;
  cpSync(root(), copy, { recursive: true });
  const { id: copyId } = addWorkspace({ name: 'Copy', rootPath: copy });
  // The ids in the copy are already taken by sessions under another root, so loading renames the
  // copied ones. The original keeps its ids.
  engine.manager.openWorkspace(engine.manager.getWorkspaces().find(({ id }) => id === copyId)!);
  await engine.manager.flushAllSessions();
  // The first round looks at the copy just added, the second at what a restart reads from disk.
  // Each round ends with a restart, so the code after the loop has an engine whose first agent is
  // the one it asks for.
  for (const _start of ['added', 'restarted']) {
    const copies = engine.manager.getSessions(copyId);
    expect(copies.map(({ name }) => name).toSorted()).toEqual(['Child', 'Parent']);
    const copiedParent = copies.find(({ name }) => name === 'Parent')!;
    // The link to the parent has to follow the renaming, or the child would point into the
    // original workspace.
    expect(copies.find(({ name }) => name === 'Child')).toMatchObject({ parentSessionId: copiedParent.id });
    expect(copiedParent.id).not.toBe(parent);
    expect(loadSession(copy, copiedParent.id)).not.toHaveProperty('sdkSessionId');
    expect((await engine.manager.getSession(copiedParent.id))!.messages.map(({ content }) => content)).toEqual([
      'Hello',
      'Fine',
    ]);
    expect(engine.manager.getSessions(engine.workspaceId).map(({ id }) => id)).toContain(parent);
    await engine.close();
    engine = await start();
  }
  const { id: copied } = engine.manager.getSessions(copyId).find(({ name }) => name === 'Parent')!;
  await engine.ask(copied, 'Again');
  const { sdkSessionId, sdkCwd, workingDirectory } = engine.agents[0]!.config!.session!;
  const ownFolder = getSessionPath(copy, copied);
  expect([sdkSessionId, sdkCwd, workingDirectory]).toEqual([undefined, ownFolder, ownFolder]);
  // Without a backend session to resume, the agent knows nothing of the earlier talk, so it has to
  // be told the stored messages.
  const told = engine.agents[0]!.config!.getBranchSeedMessages!();
  expect(told.slice(0, 2).map(({ content }) => content)).toEqual(['Hello', 'Fine']);
});

it('finds the own folder of a chat in a workspace that was moved while nothing ran', async () => {
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.manager.updateWorkingDirectory(id, getSessionPath(root(), id));
  await engine.ask(id, 'Hello');
  const [before, now] = [root(), `${root()} moved`];
  await engine.close();
  renameSync(before, now);
  await removeWorkspace(engine.workspaceId);
  addWorkspace({ name: 'Moved', rootPath: now });
  engine = await start();
  // A directory whose last part is the session's id counts as its own folder, and loading builds
  // that path anew under the present root.
  expect((await engine.manager.getSession(id))?.workingDirectory).toBe(getSessionPath(now, id));
});

it('counts nothing of a workspace that was taken off the list, and keeps what was said there', async () => {
  const { manager, workspaceId } = engine;
  const folder = root();
  const { id } = await manager.createSession(workspaceId);
  await engine.ask(id, 'Hello');
  expect(manager.getUnreadSummary().totalUnreadSessions).toBe(1);
  await removeWorkspace(workspaceId);
  // Closing flushes each session before letting go of it, which is why the messages can be read
  // again below.
  await manager.engine.lifecycle.closeWorkspace(workspaceId);
  expect(manager.getUnreadSummary()).toEqual({ totalUnreadSessions: 0, byWorkspace: {}, hasUnreadByWorkspace: {} });
  const told = engine.pushes.findLast(({ channel }) => channel === RPC_CHANNELS.sessions.UNREAD_SUMMARY_CHANGED);
  expect(told?.args).toMatchObject([{ totalUnreadSessions: 0 }]);

  manager.openWorkspace(addWorkspace({ name: 'Again', rootPath: folder }));
  expect((await manager.getSession(id))?.messages.map(({ content }) => content)).toEqual(['Hello', 'Fine']);
  // The count returns with the sessions, so closing must not have marked anything as read.
  expect(manager.getUnreadSummary().totalUnreadSessions).toBe(1);
});

it('ends what an agent does in a workspace that is taken off the list; what waits goes on when it is back', async () => {
  await engine.close();
  engine = await startEngine(async function* ({ message, stopped }) {
    yield { type: 'text_complete', text: `Begun: ${message}` };
    // Holds the first turn open until the agent is stopped, so the second message has to wait in
    // the queue.
    if (message === 'First') await stopped;
    yield { type: 'complete' };
  });
  const { manager, workspaceId } = engine;
  const folder = root();
  const { id } = await manager.createSession(workspaceId);
  const first = engine.ask(id, 'First');
  await engine.heard('text_complete', id);
  await engine.ask(id, 'Second');
  await manager.engine.lifecycle.closeWorkspace(workspaceId);
  // Closing must end the interrupted turn as well; otherwise whoever waits for its answer would
  // wait forever.
  await first;
  expect(manager.getActiveSessionsInfo()).toEqual([]);
  await removeWorkspace(workspaceId);
  manager.openWorkspace(addWorkspace({ name: 'Again', rootPath: folder }));
  // Marks where the events stand now, so that the answer to the first message is not taken for the
  // new one.
  const from = engine.events(id).length;
  await manager.getSession(id);
  expect((await engine.heard('text_complete', id, from)).text).toBe('Begun: Second');
});

it('shows a chat under To do once its status is taken out of the file, and after other changes too', async () => {
  const file = join(root(), STATUS_CONFIG_FILE);
  const notify = (path: string) => engine.manager.notifyConfigFileChange(root(), path);
  createStatus(root(), { label: 'Blocked', category: 'open' });
  const { id } = await createSession(root(), { sessionStatus: 'blocked' });
  await engine.close();
  engine = await start();
  engine.manager.setupConfigWatcher(root(), engine.workspaceId);
  const status = () => engine.manager.getSessions(engine.workspaceId)[0]!.sessionStatus;
  const told = () => engine.pushes.filter(({ channel }) => channel === 'statuses:changed').length;
  // A missing file and one cut off in the middle say nothing about which statuses were taken out,
  // so the chat keeps its own in both cases.
  for (const spoil of [() => rmSync(file), () => writeFileSync(file, '{ "statuses": [')]) {
    const before = told();
    spoil();
    notify(STATUS_CONFIG_FILE);
    await vi.waitFor(() => expect(told()).toBeGreaterThan(before));
    expect(status()).toBe('blocked');
  }
  // Reading the session again while the status file is broken must not reset the status either.
  editHeader(id, { name: 'Meanwhile' });
  notify(`sessions/${id}/session.jsonl`);
  expect((await engine.heard('name_changed', id)).name).toBe('Meanwhile');
  expect(status()).toBe('blocked');
  writeFileSync(file, JSON.stringify(getDefaultStatusConfig()));
  notify(STATUS_CONFIG_FILE);
  expect(await engine.heard('session_status_changed', id)).toMatchObject({ sessionStatus: 'todo' });
  // Another edit of the header makes the session be read once more, which must not bring the
  // removed status back.
  editHeader(id, { name: 'Renamed' });
  notify(`sessions/${id}/session.jsonl`);
  await engine.heard('name_changed', id);
  expect(status()).toBe('todo');
});

it.each([
  ['saves the chats that it knows anew after a clean-up of their repository', ['clean', '-fdxq'], 2],
  ['leaves chats to a stash that could not bring them back over others', ['stash', '-aq'], undefined],
])('%s', async (_what, command, messages) => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', root(), '-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args]);
  git('init', '-q');
  // Git cannot stash in a repository that has no commit yet.
  git('commit', '-qm', 'First', '--allow-empty');
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Hello');
  await engine.manager.flushAllSessions();
  git(...command);
  const { lifecycle, sessions } = engine.manager.engine;
  // Called directly, as if the watcher had reported the chat gone. Since the whole sessions folder
  // is missing, this counts as a clean-up, not a deletion. After the clean, git holds no copy, so
  // the chat is written anew with its 2 messages. The stash does hold one, so nothing is written
  // and there is no file to load.
  await lifecycle.leaveToOthers(sessions.get(id)!);
  await engine.manager.flushAllSessions();
  expect(loadSession(root(), id)?.messages.length).toBe(messages);
  // In both cases the chat stays in the registry, even where its file is left to the stash.
  expect(sessions.has(id)).toBe(true);
});

it('tells automations what a new chat starts with, though the system reports no change of its file', async () => {
  // With the watch stopped, no file change can announce the label, so the event in the log has to
  // come from the making of the chat itself.
  engine.manager.engine.watch.stop(root());
  await engine.manager.createSession(engine.workspaceId, { labels: ['urgent'] });
  await vi.waitFor(() => expect(readFileSync(logPlaceOf(root(), 'events.jsonl'), 'utf8')).toContain('LabelAdd'));
});
