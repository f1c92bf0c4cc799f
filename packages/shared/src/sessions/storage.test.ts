/*
 * Exercises session storage on real files in a temporary workspace root, through the functions
 * that storage.ts offers or passes on. Many tests write with one function and read back with
 * another, since the file, the queue of waiting snapshots and the listing have to agree. Others
 * put the disk into a state that a crash, a copy or another program could leave, and check that
 * nothing readable is lost.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { readSessionHeader } from './format/jsonl.ts';
import { generateUniqueSessionId } from './ids.ts';
import { generateSessionId, getExistingSessionIds, getSessionFilePath, getSessionPath } from './paths.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import {
  archiveSession,
  clearPendingPlanExecution,
  clearSessionMessages,
  createSession,
  deleteOldArchivedSessions,
  deleteSession,
  getOrCreateLatestSession,
  getOrCreateSessionById,
  getPendingPlanExecution,
  listActiveSessions,
  listArchivedSessions,
  listCompletedSessions,
  listInboxSessions,
  listSessions,
  listSessionsInSlices,
  loadSession,
  markCompactionComplete,
  markPendingPlanExecutionDispatched,
  onSessionMetadataSaved,
  saveSession,
  setPendingPlanExecution,
  setSessionProjectId,
  unarchiveSession,
  unbindProjectFromSessions,
  updateSessionMetadata,
} from './storage.ts';
import { DEFAULT_TOKEN_USAGE } from './types.ts';
import type { StoredMessage } from './types.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-sessions-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const hello: StoredMessage = { id: 'm1', type: 'user', content: 'Hello there', timestamp: 1 };

/**
 * Creates a session and saves it once more with a message and a backend id. The save takes a whole
 * record, so the stored one is loaded first and spread.
 */
async function createWithMessage(options = {}) {
  const { id } = await createSession(root, options);
  await saveSession({ ...loadSession(root, id)!, sdkSessionId: 'sdk', messages: [hello] });
  return id;
}

test('a new session has its folders and works in the chosen folder or in its own', async () => {
  const workingDirectory = join('/work', 'app');
  const first = await createSession(root);
  const second = await createSession(root, { workingDirectory });
  expect(first.sdkCwd).toBe(getSessionPath(root, first.id));
  expect(loadSession(root, second.id)).toMatchObject({ sdkCwd: workingDirectory, tokenUsage: DEFAULT_TOKEN_USAGE });
  expect(readdirSync(first.sdkCwd!)).toEqual(
    expect.arrayContaining(['plans', 'attachments', 'long_responses', 'data', 'downloads']),
  );
});

test('a new session does not move into a folder that somebody else has made', () => {
  // A fixed random number makes the generator give the same id again, so the id computed here is
  // the one generateSessionId tries first.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  onTestFinished(() => void vi.restoreAllMocks());
  const id = generateUniqueSessionId([]);
  mkdirSync(getSessionPath(root, id), { recursive: true });
  // The taken folder is not reused: the id gets a number behind it.
  expect(generateSessionId(root)).toMatch(new RegExp(`^${id}-\\d+$`));
});

test('a listing shows what can be read, the last written first', async () => {
  const a = await createWithMessage({ name: 'A' });
  const b = await createWithMessage({ name: 'B', sessionStatus: 'gone' });
  // Neither a folder without a session file nor a loose file may show up in the listing.
  mkdirSync(join(root, 'sessions', 'empty-folder'));
  writeFileSync(join(root, 'sessions', 'notes.txt'), '');
  writeFileSync(join(getSessionPath(root, b), 'plans', 'one.md'), '');
  // This also makes b the session written last, which puts it first in the listing below.
  await setPendingPlanExecution(root, b, 'one.md', '');
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  expect(listSessions(root)).toMatchObject([
    { id: b, sessionStatus: 'todo', planCount: 1, workspaceRootPath: root },
    { id: a, sessionStatus: 'todo', preview: 'Hello there', messageCount: 1 },
  ]);
  expect(warned).toHaveBeenCalledOnce();
  // The record of a waiting plan is stored with the session but is not part of what a listing
  // gives out.
  expect(listSessions(root)[0]).not.toHaveProperty('pendingPlanExecution');
  // The two sessions and the empty folder: an id counts as taken as soon as its folder exists.
  expect(getExistingSessionIds(root).size).toBe(3);
  await updateSessionMetadata(root, a, { hasUnread: true });
  expect(listSessions(root)[0]!.id).toBe(a);
});

test('a session with a header beyond the quick read stays in the list', async () => {
  const id = await createWithMessage();
  // The long summary belongs to the header, which thereby outgrows the part of the file that a
  // listing reads at first.
  await saveSession({ ...loadSession(root, id)!, transferredSessionSummary: 'x'.repeat(20_000) });
  expect(listSessions(root).map((session) => session.id)).toEqual([id]);
});

test('a copied folder is a session of its own', async () => {
  const id = await createWithMessage({ name: 'Original' });
  // The copied file still holds the id of the original, so the folder's name has to decide which
  // session it is.
  cpSync(getSessionPath(root, id), getSessionPath(root, `${id}-copy`), { recursive: true });
  // If the id inside the file were followed, this would rename the original.
  await updateSessionMetadata(root, `${id}-copy`, { name: 'Copy' });
  expect(listSessions(root).map((session) => [session.id, session.name])).toEqual([
    [`${id}-copy`, 'Copy'],
    [id, 'Original'],
  ]);
});

test('changes of metadata leave the messages as they are, readable or not', async () => {
  const id = await createWithMessage({ name: 'Title', projectId: 'p1' });
  const file = getSessionFilePath(root, id);
  // Half a line without a line break, as an interrupted write leaves it.
  writeFileSync(file, `${readFileSync(file, 'utf8')}{"cut`);
  const heard = vi.fn();
  const stop = onSessionMetadataSaved(heard);
  // The two undefined values differ in effect: the name stays as it was, while the project is
  // taken off.
  await updateSessionMetadata(root, id, { name: undefined, labels: ['bug'], projectId: undefined });
  stop();
  expect(heard).toHaveBeenCalledExactlyOnceWith(root, id, { labels: ['bug'], projectId: undefined });
  const header = readSessionHeader(file)!;
  expect(header).toMatchObject({ name: 'Title', labels: ['bug'], messageCount: 1, preview: 'Hello there' });
  expect(header).not.toHaveProperty('projectId');
  // Only the header was rewritten; the broken tail is still the end of the file.
  expect(readFileSync(file, 'utf8')).toMatch(/Hello there.*\n\{"cut$/);

  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  // A full save, by contrast, writes just the messages that could be read, so the tail disappears
  // from the file.
  await saveSession(loadSession(root, id)!);
  expect(readFileSync(file, 'utf8')).toMatch(/Hello there.*\n$/);
  // Loading has put a copy of the file beside it, with the broken tail still in it.
  const copy = readdirSync(getSessionPath(root, id)).find((name) => name.includes('unreadable'));
  expect(readFileSync(join(getSessionPath(root, id), copy!), 'utf8')).toMatch(/\{"cut$/);
  expect(warned).toHaveBeenCalledOnce();

  // Updating a session that does not exist does nothing, and above all makes no folder.
  await updateSessionMetadata(root, 'missing', { name: 'x' });
  expect(getExistingSessionIds(root).has('missing')).toBe(false);
});

test('a change meets a snapshot that still waits, and neither is lost', async () => {
  const id = await createWithMessage();
  const session = loadSession(root, id)!;
  // Queued but not flushed, so the second message is not yet in the file when the labels change.
  sessionPersistenceQueue.enqueue({ ...session, messages: [hello, { ...hello, id: 'm2' }] });
  await updateSessionMetadata(root, id, { labels: ['bug'] });
  expect(loadSession(root, id)).toMatchObject({ labels: ['bug'], messages: [{ id: 'm1' }, { id: 'm2' }] });

  // The new name waits in the queue alone; clearing has to let it through before it reads the
  // file.
  sessionPersistenceQueue.enqueue({ ...loadSession(root, id)!, name: 'Later' });
  await clearSessionMessages(root, id);
  const cleared = loadSession(root, id)!;
  expect(cleared).toMatchObject({ name: 'Later', labels: ['bug'], messages: [], tokenUsage: DEFAULT_TOKEN_USAGE });
  // Without its backend id the session counts as one in which nothing was said yet.
  expect(cleared).not.toHaveProperty('sdkSessionId');
});

test('archiving, and the clean-up after it', async () => {
  const [old, fresh, active] = [await createWithMessage(), await createWithMessage(), await createWithMessage()];
  // Only the next call of Date.now gets this time, so the first session is archived 31 days ago
  // and the second today. `new Date()` does not go through the mocked function.
  vi.spyOn(Date, 'now').mockReturnValueOnce(new Date().getTime() - 31 * 86_400_000);
  await archiveSession(root, old);
  await archiveSession(root, fresh);
  expect(listActiveSessions(root).map(({ id }) => id)).toEqual([active]);
  // The limit is 30 days, so only the first archived session goes; the active one is not touched.
  expect(await deleteOldArchivedSessions(root, 30)).toBe(1);
  expect(listArchivedSessions(root).map(({ id }) => id)).toEqual([fresh]);
  await unarchiveSession(root, fresh);
  // The time of archiving is removed along with the mark, so a later clean-up has nothing to go
  // by.
  expect(loadSession(root, fresh)).not.toHaveProperty('archivedAt');
});

test('inbox and completed list go by the category of the status', async () => {
  const open = await createWithMessage({ sessionStatus: 'needs-review' });
  const done = await createWithMessage({ sessionStatus: 'done' });
  expect(listInboxSessions(root).map(({ id }) => id)).toEqual([open]);
  expect(listCompletedSessions(root).map(({ id }) => id)).toEqual([done]);
});

test('the latest session is the active one written last, or a new one', async () => {
  const id = await createWithMessage();
  expect(await getOrCreateLatestSession(root)).toMatchObject({ id, sdkSessionId: 'sdk' });
  await archiveSession(root, id);
  // An archived session is not picked up again; a new one is created instead.
  expect((await getOrCreateLatestSession(root)).id).not.toBe(id);
});

test('a session is made under a given id once', async () => {
  const first = await getOrCreateSessionById(root, 'main');
  await saveSession({ ...loadSession(root, 'main')!, messages: [hello] });
  // The same creation time shows that the stored session was found and not made anew.
  expect(await getOrCreateSessionById(root, 'main')).toMatchObject({ id: 'main', createdAt: first.createdAt });
  expect(await deleteSession(root, 'main')).toBe(true);
  // Deleting what is already gone counts as success.
  expect(await deleteSession(root, 'main')).toBe(true);
  // The id can be used again after a deletion, and the new session must not inherit the old
  // messages.
  await getOrCreateSessionById(root, 'main');
  expect(loadSession(root, 'main')!.messages).toEqual([]);
});

test('a deletion that a crash cut off is finished when the sessions are listed', async () => {
  const id = await createWithMessage();
  const file = getSessionFilePath(root, id);
  // A session file renamed like this marks a deletion that has begun while the folder still
  // stands.
  renameSync(file, `${file}.deleted`);
  expect(listSessions(root)).toEqual([]);
  // The listing returns without waiting for the removal, so the test has to poll for it.
  await expect.poll(() => existsSync(dirname(file))).toBe(false);
});

test('the record of a plan that waits for a compaction', async () => {
  const id = await createWithMessage();
  // With no record there, the end of a compaction must not create one.
  await markCompactionComplete(root, id);
  expect(getPendingPlanExecution(root, id)).toBeUndefined();
  await setPendingPlanExecution(root, id, '/plans/a.md', 'draft');
  const record = { planPath: '/plans/a.md', draftInputSnapshot: 'draft' };
  expect(getPendingPlanExecution(root, id)).toEqual({
    ...record,
    awaitingCompaction: true,
    executionDispatched: false,
  });
  // Each of the two calls changes one flag and leaves the rest of the record alone.
  await markCompactionComplete(root, id);
  await markPendingPlanExecutionDispatched(root, id);
  expect(getPendingPlanExecution(root, id)).toEqual({
    ...record,
    awaitingCompaction: false,
    executionDispatched: true,
  });
  await clearPendingPlanExecution(root, id);
  expect(getPendingPlanExecution(root, id)).toBeUndefined();
});

test('a project lets go of all its sessions, archived and just changed ones too', async () => {
  const archived = await createWithMessage({ projectId: 'p1' });
  await archiveSession(root, archived);
  const other = await createWithMessage({ projectId: 'p2' });
  const changed = await createWithMessage();
  // Deliberately not awaited: the change is still on its way when the project is taken off, and
  // must be caught all the same.
  void setSessionProjectId(root, changed, 'p1');
  // Counts the archived and the just changed session, not the one of the other project.
  expect(await unbindProjectFromSessions(root, 'p1')).toBe(2);
  expect(listSessions(root).map(({ id, projectId }) => [id, projectId])).toEqual(
    expect.arrayContaining([
      [archived, undefined],
      [changed, undefined],
      [other, 'p2'],
    ]),
  );
});

test('a long listing in slices gives the same sessions, and lets other work run meanwhile', async () => {
  // On a fast machine this many would need no pause.
  let now = 0;
  // Each look at the clock is 100 ms later than the last, so the listing finds its time used up
  // and has to pause.
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 100));
  for (let index = 0; index < 5; index++) {
    mkdirSync(getSessionPath(root, `s${index}`), { recursive: true });
    // A file of one line is enough: the header alone makes a session that can be listed.
    writeFileSync(getSessionFilePath(root, `s${index}`), JSON.stringify({ id: `s${index}`, lastUsedAt: index }));
  }
  const otherWork = vi.fn<() => void>();
  // Runs only when the listing hands control back to the event loop; one that never paused would
  // finish first.
  setImmediate(otherWork);
  const sessions = await listSessionsInSlices(root);
  expect(otherWork).toHaveBeenCalled();
  expect(sessions).toHaveLength(5);
  expect(sessions).toEqual(listSessions(root));
});
