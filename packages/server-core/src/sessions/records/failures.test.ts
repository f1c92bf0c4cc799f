/*
 * Runs the session manager against real folders on disk and spoils them in turn: renamed away,
 * replaced by a file, or turned into a link that leads to itself. The tests expect a call that
 * cannot reach its folder to be refused with the path in the message, and nothing to be lost once
 * the folder is back. They share `engine`, `root` and `id`, which are set anew before each test:
 * one exchange is saved, then the engine is restarted, so that it knows the session from disk
 * alone.
 */
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { getSessionDraft } from '@velto/shared/config/drafts';
import { addWorkspace } from '@velto/shared/config/workspaces';
import { deleteLabel, createLabel } from '@velto/shared/labels/store';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { loadSession } from '@velto/shared/sessions/storage';
import type { StoredMessage, StoredSession } from '@velto/shared/sessions/types';
import { forgetWorkspaceFolders, isWorkspaceAway } from '@velto/shared/utils/disk/workspace-presence';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startEngine, type TestEngine } from '../engine-fixture.ts';
import type { SessionManager } from '../../engines/session-manager.ts';

/**
 * A test that restarts has to store the new engine here, since the clean-up closes whichever one
 * this holds.
 */
let engine: TestEngine;
let root: string;
let id: string;
/**
 * Every turn gets the same answer, so the session in `id` begins with exactly two messages,
 * "Hello" and "Hi".
 */
const start = () => startEngine(() => [{ type: 'text_complete', text: 'Hi' }, { type: 'complete' }]);

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  freshConfigFolder();
  engine = await start();
  root = engine.manager.getWorkspaces()[0]!.rootPath;
  ({ id } = await engine.manager.createSession(engine.workspaceId));
  await engine.ask(id, 'Hello');
  // The flush has to come before the restart, because the second engine finds only what was
  // written.
  await engine.manager.flushAllSessions();
  await engine.close();
  engine = await start();
});
afterEach(() => engine.close());

it('keeps a session that cannot be deleted, and says which folder it is', async () => {
  renameSync(root, `${root}-away`);
  // Both calls begin before either has failed, so the second meets a deletion under way. A
  // deletion that succeeded would have no `reason` and would fail the match as well.
  const twice = await Promise.allSettled([engine.manager.deleteSession(id), engine.manager.deleteSession(id)]);
  const refusal = { reason: { message: expect.stringContaining(getSessionPath(root, id)) } };
  expect(twice).toMatchObject([refusal, refusal]);
  renameSync(`${root}-away`, root);

  await engine.ask(id, 'Still there?');
  await engine.manager.flushAllSessions();
  // The two are "Hello" from the set-up and "Still there?". The failed deletion must not have
  // stopped later saves.
  expect(loadSession(root, id)!.messages.filter(({ type }) => type === 'user')).toHaveLength(2);
  await engine.manager.deleteSession(id);
  expect(existsSync(getSessionPath(root, id))).toBe(false);
});

it('gives back what waits in a chat that cannot be deleted, instead of sending it after the next start', async () => {
  await engine.close();
  // The turn stays open after its first words until it is stopped, which keeps "two" waiting
  // behind "one".
  engine = await startEngine(async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'Half' };
    await stopped;
  });
  // Not awaited, as this turn ends only when the deletion stops it. Hearing its first text shows
  // that it runs before "two" is sent.
  void engine.ask(id, 'one');
  await engine.heard('text_delta', id);
  await engine.ask(id, 'two');
  renameSync(root, `${root}-away`);
  await expect(engine.manager.deleteSession(id)).rejects.toThrow(getSessionPath(root, id));
  renameSync(`${root}-away`, root);

  // The waiting text comes back twice over: in the event for open windows, and in the draft for
  // one that opens later.
  expect(await engine.heard('interrupted', id)).toMatchObject({ queuedMessages: ['two'], areInDraft: true });
  expect(getSessionDraft(id)?.text).toBe('two');
  await engine.close();
  engine = await start();
  const { messages } = (await engine.manager.getSession(id))!;
  // What the stopped turn had said stays, while "two" is neither stored nor sent by the new start.
  expect(messages.map(({ content }) => content)).toEqual(['Hello', 'Hi', 'one', 'Half', 'Response interrupted']);
});

it.each([
  ['nothing', () => {}],
  ['what takes no folder', (drive: string) => writeFileSync(drive, '')],
  ['the folder above it', (drive: string) => mkdirSync(drive)],
])(
  'shows the sessions of a drive that comes after the start, with %s in its place until then',
  async (_, fillPlace) => {
    // The workspace lies one level below the drive, so the place of the drive can be empty, a file
    // or a bare folder while the workspace itself is missing.
    const drive = join(dirname(dirname(root)), 'drive');
    const workspace = addWorkspace({ name: 'On a drive', rootPath: join(drive, 'work') });
    const { manager } = engine;
    manager.openWorkspace(workspace);
    const { id: sessionId } = await manager.createSession(workspace.id);
    await manager.flushAllSessions();
    await engine.close();
    renameSync(drive, `${drive}-away`);
    fillPlace(drive);
    // The restart happens within one process, so what was remembered about folders has to be
    // dropped for it to resemble a real start.
    forgetWorkspaceFolders();
    engine = await start();
    // Catches up before it reads, so that each call reflects the disk as it is now and not as it
    // was at the start.
    const list = () => {
      engine.manager.catchUpWorkspace(workspace.id);
      return engine.manager.getSessions(workspace.id).map((session) => session.id);
    };
    expect(list()).toEqual([]);
    // Starting and listing must not create the missing folder, or an empty workspace would stand
    // where the drive belongs.
    expect([existsSync(workspace.rootPath), isWorkspaceAway(workspace.rootPath)]).toEqual([false, true]);
    // `force` covers the first case, in which nothing was put there to remove.
    rmSync(drive, { recursive: true, force: true });
    renameSync(`${drive}-away`, drive);
    expect(list()).toEqual([sessionId]);
  },
);

it('leaves the place of a workspace free that was moved, so that it can be moved back', async () => {
  renameSync(root, `${root}-away`);
  await expect(engine.manager.createSession(engine.workspaceId)).rejects.toThrow(root);
  // A folder made by the refused call would be in the way of the rename that follows.
  expect(existsSync(root)).toBe(false);
  renameSync(`${root}-away`, root);
});

it('does not pass off sessions that cannot be read as none', async () => {
  const folder = dirname(getSessionPath(root, id));
  await engine.close();
  renameSync(folder, `${folder}-away`);
  // It leads to itself.
  symlinkSync(folder, folder);
  // The start itself gets by with the unreadable folder; only catching up reports it.
  engine = await start();
  const catchUp = () => engine.manager.catchUpWorkspace(engine.workspaceId);
  expect(catchUp).toThrow(folder);
  // Removes the link alone; the real folder waits under its other name.
  rmSync(folder);
  renameSync(`${folder}-away`, folder);
  catchUp();
  expect(engine.manager.getSessions(engine.workspaceId)).toMatchObject([{ id }]);
});

it.each<[Partial<StoredSession>, (manager: SessionManager) => Promise<void>]>([
  [{ isFlagged: true }, (manager) => manager.flagSession(id)],
  [{ name: 'New' }, (manager) => manager.renameSession(id, 'New')],
  [{ sessionStatus: 'done' }, (manager) => manager.setSessionStatus(id, 'done')],
  [{ labels: ['new'] }, (manager) => manager.setSessionLabels(id, ['new'])],
  [{ enabledSourceSlugs: ['new'] }, (manager) => manager.setSessionSources(id, ['new'])],
  [{ model: 'new' }, (manager) => manager.updateSessionModel(id, '', 'new')],
  [{ permissionMode: 'safe' }, (manager) => manager.setSessionPermissionMode(id, 'safe')],
  [{ thinkingLevel: 'high' }, (manager) => manager.setSessionThinkingLevel(id, 'high')],
  [{ workingDirectory: tmpdir() }, (manager) => manager.updateWorkingDirectory(id, tmpdir())],
  [
    { messages: [{ content: 'Hello' }, { annotations: [{ id: 'note' }] }] as StoredMessage[] },
    async (manager) => {
      // The second message is the answer "Hi", which is why the expected annotation stands second
      // in the list.
      const { id: messageId } = (await manager.getSession(id))!.messages[1]!;
      const target = { source: { sessionId: id, messageId }, selectors: [{ type: 'text' }] };
      await manager.addMessageAnnotation(id, messageId, { id: 'note', schemaVersion: 1, target } as never);
    },
  ],
])('tells that %o was not saved while the folder is blocked, and saves it afterwards', async (change, make) => {
  const folder = getSessionPath(root, id);
  // These two rows load the messages while the folder can still be read. The annotation needs the
  // id of one of them after the folder is blocked.
  if (change.workingDirectory ?? change.messages) await engine.manager.getSession(id);
  renameSync(folder, `${root}-away`);
  // A plain file in this place keeps the folder from simply being made again.
  writeFileSync(folder, '');
  await expect(make(engine.manager)).rejects.toThrow(folder);
  rmSync(folder);
  renameSync(`${root}-away`, folder);
  // Nothing is changed again before this, so the refused change must have been kept in memory to
  // reach the disk. In the annotation row `change` replaces the default `messages`.
  await engine.manager.flushAllSessions();
  expect(loadSession(root, id)).toMatchObject({ messages: [{ content: 'Hello' }, { content: 'Hi' }], ...change });
});

// Without a pause the label is deleted right after the save was asked for; with one, the event
// loop turns once and the save can get under way.
it.each([
  ['waits', async () => {}],
  ['is being written', () => nextTurn()],
])('deleting a label keeps another one whose save %s', async (_when, pause) => {
  const old = createLabel(root, { name: 'Old' }).id;
  await engine.manager.setSessionLabels(id, [old]);
  const adding = engine.manager.setSessionLabels(id, [old, 'new']);
  await pause();
  await deleteLabel(root, old);
  await adding;
  await engine.manager.flushAllSessions();
  // From `[old, 'new']` only the deleted label may go. Were either write to overwrite the other,
  // `old` would return or `new` would be missing.
  expect(loadSession(root, id)!.labels).toEqual(['new']);
});
