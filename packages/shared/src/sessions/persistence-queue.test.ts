/*
 * Runs the persistence queue against real files in a temporary workspace and checks which snapshot
 * reaches the disk, how header fields merge with edits made elsewhere, and what failed writes,
 * deletions and simultaneous reads leave behind. Many tests use save, which enqueues a snapshot
 * and flushes it, and onDisk, which reads the header back without the queue. Others go through the
 * storage functions, or hold a write open with a message of several million characters so that
 * something else can happen meanwhile.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { readHeaderLine, readSessionJsonl } from './format/jsonl.ts';
import { onSessionMetadataSaved } from './operations/metadata-events.ts';
import { getSessionFilePath, getSessionPath } from './paths.ts';
import { SessionPersistenceQueue } from './persistence-queue.ts';
import { createSession, deleteSession, listSessions, loadSession, saveSession } from './storage.ts';
import { DEFAULT_TOKEN_USAGE } from './types.ts';
import type { SessionFields, StoredMessage, StoredSession } from './types.ts';

let root: string;
let queue: SessionPersistenceQueue;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-queue-'));
  queue = new SessionPersistenceQueue(30);
});
afterEach(async () => {
  // A timer that still runs would otherwise write after the folder is gone.
  await queue.flushAll();
  rmSync(root, { recursive: true, force: true });
});

const ID = '260228-high-comet';
const message = (id: string, length = 1): StoredMessage => ({
  id,
  content: 'x'.repeat(length),
  timestamp: 1,
  type: 'user',
});

function snapshot(fields: Partial<SessionFields>, messages: StoredMessage[] = []): StoredSession {
  const times = { createdAt: 1, lastUsedAt: 1 };
  return { id: ID, workspaceRootPath: root, ...times, ...fields, messages, tokenUsage: { ...DEFAULT_TOKEN_USAGE } };
}

/**
 * The default for the queue is evaluated at each call, so it is the one that beforeEach made for
 * the current test.
 */
async function save(fields: Partial<SessionFields>, messages?: StoredMessage[], by = queue) {
  by.enqueue(snapshot(fields, messages));
  await by.flush(ID);
}

const file = () => getSessionFilePath(root, ID);
const onDisk = () => readHeaderLine(file()).header;

/** As an editor or a script does it: nothing of ours involved. */
function editOutside(fields: Partial<SessionFields>) {
  // The first line is the header; the message lines after it go back unchanged.
  const [header, ...rest] = readFileSync(file(), 'utf8').split('\n');
  writeFileSync(file(), [JSON.stringify({ ...JSON.parse(header!), ...fields }), ...rest].join('\n'));
}

test('only the latest snapshot is written, once there is a pause', async () => {
  // Only the timeout functions are faked, so the file work itself still runs for real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  queue.enqueue(snapshot({ name: 'one' }));
  vi.advanceTimersByTime(15);
  queue.enqueue(snapshot({ name: 'two' }));
  // Now 35 ms after the first snapshot, but only 20 after the second. Had the second not restarted
  // the 30 ms timer, nothing would be pending any more.
  vi.advanceTimersByTime(20);
  expect([existsSync(file()), queue.hasPending(ID), queue.pendingCount]).toEqual([false, true, 1]);
  vi.advanceTimersByTime(10);
  vi.useRealTimers();
  await vi.waitFor(() => expect(onDisk().name).toBe('two'));
  expect([queue.hasPending(ID), queue.pendingCount]).toEqual([false, 0]);
});

test('a session that changes often is copied once for each write, as it is by then', async () => {
  const names = ['one', 'two', 'three'];
  // Reads the names when it is called, not when it is enqueued.
  const take = vi.fn(() => snapshot({ name: names.at(-1) }));
  for (const _name of names) queue.enqueueLive(root, ID, take);
  // Wraps the waiting snapshot instead of replacing it: the labels are laid over the copy that is
  // made at write time.
  queue.enqueueChanges(root, ID, { labels: ['bug'] });
  names.push('four');
  await queue.flush(ID);
  expect(take).toHaveBeenCalledOnce();
  expect(onDisk()).toMatchObject({ name: 'four', labels: ['bug'] });
});

test('a session in which somebody talks is written before the many that only lose a label', async () => {
  // A hundred sessions for sixteen write slots, so that most of them have to wait.
  const others = await Promise.all(Array.from({ length: 100 }, () => createSession(root, { labels: ['bug'] })));
  const { id: talk } = others.at(-1)!;
  const written: string[] = [];
  for (const { id } of others) queue.enqueueChanges(root, id, { labels: [] });
  const writes = others.map(({ id }) => queue.flush(id).then(() => written.push(id)));
  // Takes the place of this session's label change before its flush gets to it. As the last in
  // line the session would be written at about place 100; a place below 50 shows that freed slots
  // go to whole sessions first.
  queue.enqueue({ ...snapshot({}, [message('new')]), id: talk });
  await Promise.all(writes);
  expect(written.indexOf(talk)).toBeLessThan(others.length / 2);
});

// With previous set, the queue knows the name it wrote last, "old". A different name on disk is
// then an outside edit and wins even over a local change, as in the last row: "theirs" on disk,
// "mine" in the snapshot, "theirs" written. Without that knowledge there is nothing to compare
// with, and the snapshot wins.
test.each([
  { disk: 'none', previous: false, local: 'mine', written: 'mine' },
  { disk: 'same', previous: false, local: 'same', written: 'same' },
  { disk: 'theirs', previous: false, local: 'mine', written: 'mine' },
  { disk: 'old', previous: true, local: 'old', written: 'old' },
  { disk: 'theirs', previous: true, local: 'theirs', written: 'theirs' },
  { disk: 'old', previous: true, local: 'mine', written: 'mine' },
  { disk: 'theirs', previous: true, local: 'mine', written: 'theirs' },
])(
  'name on disk $disk, written before: $previous, in the snapshot $local',
  async ({ disk, previous, local, written }) => {
    // A throwaway queue writes the file when the tested one must not know it.
    if (disk !== 'none') await save({ name: 'old' }, [], previous ? queue : new SessionPersistenceQueue());
    if (disk !== 'none') editOutside({ name: disk });
    await save({ name: local, model: 'm2' }, [message('new')]);
    expect(onDisk()).toMatchObject({ name: written, model: 'm2', messageCount: 1 });
    expect(queue.getLastWrittenSignature(ID)).toContain(`"name":"${written}"`);
  },
);

test('two processes that change different fields both keep their change', async () => {
  const other = new SessionPersistenceQueue();
  await save({ name: 'old', labels: ['a'] });
  // Stands for a second process that loaded the session before the first one changed it.
  other.noteLoaded(root, ID, onDisk());
  await save({ name: 'new', labels: ['a'], projectId: 'p1' });
  // The name equals what this queue loaded, so it is no change of its own and "new" stays on disk.
  // Only the label "b" differs and is written.
  await save({ name: 'old', labels: ['a', 'b'] }, [], other);
  expect(onDisk()).toMatchObject({ name: 'new', labels: ['a', 'b'], projectId: 'p1' });
  // The first queue wrote only label "a" and still has only that, so the "b" found on disk is
  // kept, while its own new name goes through.
  await save({ name: 'newer', labels: ['a'], projectId: 'p1' });
  expect(onDisk()).toMatchObject({ name: 'newer', labels: ['a', 'b'], projectId: 'p1' });
});

test("an outside edit reaches the session's holder and the snapshot that waits, so that no later save undoes it", async () => {
  const heard = vi.fn();
  const stop = onSessionMetadataSaved(heard);
  await save({ name: 'old' });
  editOutside({ name: 'theirs' });
  queue.enqueue(snapshot({ name: 'old' }));
  const first = queue.write(ID);
  queue.enqueue(snapshot({ name: 'old' }, [message('late')]));
  await first;
  await queue.flush(ID);
  stop();
  // Only the field that was edited outside is reported, and only once although two snapshots
  // carried the old name.
  expect(heard).toHaveBeenCalledExactlyOnceWith(root, ID, { name: 'theirs' });
  expect(onDisk()).toMatchObject({ name: 'theirs', messageCount: 1 });
});

test('a load during a running write takes nothing back', async () => {
  const heard = vi.fn();
  const stop = onSessionMetadataSaved(heard);
  const { id } = await createSession(root, { name: 'old' });
  const saving = saveSession({ ...loadSession(root, id)!, name: 'new', messages: [message('big', 5_000_000)] });
  // The temporary file shows that the write has begun and has not yet replaced the session file.
  while (!existsSync(`${getSessionFilePath(root, id)}.tmp`)) await delay(0);
  // The old name found here must not become the base for comparison, or the finished write would
  // look like someone else's edit and be reported.
  expect(loadSession(root, id)!.name).toBe('old');
  await saving;
  stop();
  expect(heard).not.toHaveBeenCalled();
  expect(loadSession(root, id)!.name).toBe('new');
});

test('a flush during a running write ends with the newer snapshot on disk', async () => {
  queue.enqueue(snapshot({}, [message('big', 5_000_000)]));
  const running = queue.write(ID);
  // Lets the write take the first snapshot. Without the pause the second would simply replace it,
  // and no two writes would follow each other.
  await delay(1);
  queue.enqueue(snapshot({}, [message('big', 5_000_000), message('small')]));
  await queue.flush(ID);
  expect(onDisk().messageCount).toBe(2);
  await running;
  // The exact list also proves that no temporary file stays behind.
  expect(readdirSync(getSessionPath(root, ID)).toSorted()).toEqual([
    'attachments',
    'data',
    'downloads',
    'long_responses',
    'plans',
    'session.jsonl',
  ]);
});

test('after a failed write the old metadata does not pass for an outside edit', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  await save({ name: 'old' });
  // A folder where the temporary file belongs makes the write fail.
  mkdirSync(`${file()}.tmp`);
  // This doesn't reject: the queue logs the error, and the flush settles all the same.
  await save({ name: 'new' });
  expect(logged).toHaveBeenCalledWith(`[PersistenceQueue] Failed to write session ${ID}:`, expect.anything());
  expect(onDisk().name).toBe('old');
  rmSync(`${file()}.tmp`, { recursive: true, force: true });
  // Had the failed write counted as done, the "old" on disk would pass for an outside edit and win
  // over "new".
  await save({ name: 'new' });
  expect(onDisk().name).toBe('new');
});

test('a file that was not understood is kept beside the one that replaces it', async () => {
  await save({ name: 'old' });
  writeFileSync(file(), 'not a header\n{"id":"m"}\n');
  await save({ name: 'new' });
  const copy = readdirSync(getSessionPath(root, ID)).find((name) => name.includes('unreadable'));
  expect(readFileSync(join(getSessionPath(root, ID), copy!), 'utf8')).toContain('not a header');
  expect(onDisk().name).toBe('new');
});

test('a vanished folder comes back with the next write, a deleted session does not', async () => {
  await createSession(root);
  const { id } = await createSession(root);
  const session = loadSession(root, id)!;
  rmSync(getSessionPath(root, id), { recursive: true });
  await saveSession(session);
  expect(loadSession(root, id)).toBeDefined();

  // The deletion arrives while this large write is under way. Neither that write nor the save
  // after the deletion may bring the folder back.
  const running = saveSession({ ...session, messages: [message('big', 5_000_000)] });
  await delay(1);
  expect(await deleteSession(root, id)).toBe(true);
  await saveSession(session);
  await running;
  expect(existsSync(getSessionPath(root, id))).toBe(false);
});

test('listing neither breaks nor misses a session that is being saved', async () => {
  await save({ name: 'long' });
  let done = false;
  const saving = (async () => {
    for (let i = 0; i < 5; i++) await save({ name: 'long' }, [message(`big${i}`, 3_000_000)]);
    done = true;
  })();
  while (!done) {
    expect(listSessions(root)).toHaveLength(1);
    // Hands control back to the event loop; without it the saves could never finish and the loop
    // would not end.
    await delay(0);
  }
  await saving;
  expect(readSessionJsonl(file())!.messages[0]!.id).toBe('big4');

  writeFileSync(`${file()}.tmp`, 'left by a crash');
  expect(listSessions(root)).toHaveLength(1);
  expect(existsSync(`${file()}.tmp`)).toBe(false);
});

test('sessions of one id in two workspaces stay apart', async () => {
  const copy = `${root}-copy`;
  queue.enqueue(snapshot({ name: 'original' }));
  queue.enqueue({ ...snapshot({ name: 'copy' }), workspaceRootPath: copy });
  // Takes just the id, so it writes the sessions of both workspaces.
  await queue.flush(ID);
  expect(onDisk().name).toBe('original');
  expect(readHeaderLine(getSessionFilePath(copy, ID)).header.name).toBe('copy');
  // The copy lies beside the root, where afterEach doesn't reach it.
  rmSync(copy, { recursive: true });
});
