import { debug } from '../utils/debug.ts';
import type { SessionMetadataChanges } from './operations/metadata-events.ts';
import type { SessionHeader, StoredMessage, StoredSession } from './types.ts';
import { isSessionDeleted } from './writing/deleted-sessions.ts';
import { SessionWriter } from './writing/session-writer.ts';

const DEFAULT_DEBOUNCE_MS = 500;
/** A deleted label can touch thousands of sessions at once, and each write holds files open. */
const MAX_RUNNING_WRITES = 16;

/** Either a whole session, taken when its turn to be written comes, or changes to the header of the one on disk. */
type Snapshot = { take: () => StoredSession } | { changes: SessionMetadataChanges };

interface QueuedSession {
  readonly writer: SessionWriter;
  pending?: Snapshot & { timer: NodeJS.Timeout };
  running?: Promise<void>;
  /** What is being written, or could not be. */
  taken?: Snapshot;
  /** Why the last write failed; the session is on disk as it was before. */
  failure?: unknown;
}

/**
 * The one writer of live sessions: keeps the latest snapshot of each and writes it after a pause, or at once when it is
 * flushed. Snapshots belong to the queue.
 */
export class SessionPersistenceQueue {
  readonly debounceMs: number;
  /** By session id. Copied workspaces hold the same ids, so one id can stand for a session in each of them. */
  readonly #sessions = new Map<string, QueuedSession[]>();
  readonly #waitingForSlot: { queued: QueuedSession; start: () => void }[] = [];
  #freeSlots = MAX_RUNNING_WRITES;

  constructor(debounceMs: number = DEFAULT_DEBOUNCE_MS) {
    this.debounceMs = debounceMs;
  }

  enqueue(session: StoredSession): void {
    this.enqueueLive(session.workspaceRootPath, session.id, () => session);
  }

  /**
   * For a session that changes many times between two writes: each copy of a long conversation would cost more than
   * the change, so only what is written is copied, as it is by then.
   */
  enqueueLive(root: string, sessionId: string, take: () => StoredSession): void {
    this.#keep(this.#open(root, sessionId), { take });
  }

  /** Changes header fields of a stored session; its messages stay as they are, or as a waiting snapshot has them. */
  enqueueChanges(root: string, sessionId: string, changes: SessionMetadataChanges): void {
    const queued = this.#open(root, sessionId);
    this.#keep(queued, changeSnapshot(queued.pending ?? { changes: {} }, changes));
  }

  /**
   * Puts one new message on the disk without writing the rest; the caller enqueues the whole session as well. False
   * when that failed, or when the file is behind already: the message would follow a gap, or be written twice.
   */
  append(root: string, sessionId: string, message: StoredMessage): Promise<boolean> {
    const queued = this.#open(root, sessionId);
    if (queued.pending || queued.running || queued.failure !== undefined) return Promise.resolve(false);
    const appended = queued.writer.append(message).catch((error: unknown) => {
      debug(`[PersistenceQueue] Failed to append to session ${sessionId}:`, error);
      return false;
    });
    const run = appended.then(() => {
      if (queued.running === run) queued.running = undefined;
    });
    queued.running = run;
    return appended;
  }

  async write(sessionId: string): Promise<void> {
    await Promise.all(this.#find(sessionId).map((queued) => queued.pending && this.#writePending(queued)));
  }

  /** Settles when the latest snapshot is on disk, or its write has failed and was logged. */
  async flush(sessionId: string): Promise<void> {
    await Promise.all(this.#find(sessionId).map((queued) => this.#flush(queued)));
  }

  async flushAll(): Promise<void> {
    await Promise.all(this.#all().map((queued) => this.#flush(queued)));
  }

  /** Without a workspace, the sessions of this id in all of them. */
  cancel(sessionId: string, root?: string): void {
    for (const queued of this.#find(sessionId, root)) {
      if (queued.pending) debug(`[PersistenceQueue] Cancelled pending write for session ${sessionId}`);
      clearTimeout(queued.pending?.timer);
      queued.pending = undefined;
      queued.taken = undefined;
      queued.failure = undefined;
      queued.writer.forget();
    }
  }

  hasPending(sessionId: string): boolean {
    return this.#find(sessionId).some((queued) => queued.pending);
  }

  /** True while a snapshot waits or is being written, so that the file is not the latest state. */
  isBusy(root: string, sessionId: string): boolean {
    return this.#find(sessionId, root).some((queued) => queued.pending || queued.running);
  }

  /** What the file does not hold yet, the older first. */
  getUnsaved(root: string, sessionId: string): Snapshot[] {
    const [queued] = this.#find(sessionId, root);
    return [queued?.taken, queued?.pending].filter((snapshot) => snapshot !== undefined);
  }

  /** Set while the session's latest snapshot could not be written, as on a full disk. */
  getFailure(root: string, sessionId: string): unknown {
    return this.#find(sessionId, root)[0]?.failure;
  }

  getLastWrittenSignature(sessionId: string): string | undefined {
    return this.#find(sessionId).find((queued) => queued.writer.signature)?.writer.signature;
  }

  get pendingCount(): number {
    return this.#all().filter((queued) => queued.pending).length;
  }

  /** For who is about to read a session's messages. */
  noteContent(root: string, sessionId: string): void {
    this.#open(root, sessionId).writer.noteContent();
  }

  /** Somebody else has written the session's file since its messages were last read or written here. */
  isReplaced(root: string, sessionId: string): boolean {
    const [queued] = this.#find(sessionId, root);
    const isSettled = queued !== undefined && !queued.pending && !queued.running && queued.failure === undefined;
    return isSettled && queued.writer.isReplaced;
  }

  /** Notes the header that a load found: what a later save finds changed against it is someone else's and is kept. */
  noteLoaded(root: string, sessionId: string, header: SessionHeader): void {
    const { writer, running } = this.#open(root, sessionId);
    // A load during our own write still finds the old header, which nobody changed.
    if (!running) writer.noteLoaded(header);
  }

  #keep(queued: QueuedSession, snapshot: Snapshot): void {
    if (isSessionDeleted(queued.writer.folder)) return;
    clearTimeout(queued.pending?.timer);
    const timer = setTimeout(() => void this.#writePending(queued), this.debounceMs);
    queued.pending = { ...snapshot, timer };
  }

  async #flush(queued: QueuedSession): Promise<void> {
    clearTimeout(queued.pending?.timer);
    await queued.running;
    if (queued.pending) await this.#writePending(queued);
  }

  /** Waits for the running write, then writes whatever snapshot is the latest by then. */
  #writePending(queued: QueuedSession): Promise<void> {
    const run = this.#writeAfter(queued.running, queued).finally(() => {
      if (queued.running === run) queued.running = undefined;
    });
    queued.running = run;
    return run;
  }

  async #writeAfter(previous: Promise<void> | undefined, queued: QueuedSession): Promise<void> {
    await previous;
    await this.#takeSlot(queued);
    try {
      await this.#writeLatest(queued);
    } catch (error) {
      queued.failure = error;
      console.error(`[PersistenceQueue] Failed to write session ${queued.writer.id}:`, error);
    } finally {
      this.#freeSlot();
    }
  }

  async #writeLatest(queued: QueuedSession): Promise<void> {
    const { pending, writer } = queued;
    if (!pending) return;
    clearTimeout(pending.timer);
    queued.pending = undefined;
    if ('take' in pending) {
      const session = pending.take();
      queued.taken = { take: () => session };
      await writer.save(session);
    } else {
      queued.taken = pending;
      await writer.saveChanges(pending.changes);
    }
    queued.taken = undefined;
    queued.failure = undefined;
  }

  async #takeSlot(queued: QueuedSession): Promise<void> {
    if (this.#freeSlots > 0) this.#freeSlots--;
    else await new Promise<void>((start) => this.#waitingForSlot.push({ queued, start }));
  }

  #freeSlot(): void {
    // Who talks in a session waits for it, and not for thousands of others that lose a label.
    const live = this.#waitingForSlot.findIndex(({ queued: { pending } }) => pending && 'take' in pending);
    const [next] = this.#waitingForSlot.splice(Math.max(live, 0), 1);
    if (next) next.start();
    else this.#freeSlots++;
  }

  #all(): QueuedSession[] {
    return [...this.#sessions.values()].flat();
  }

  #find(sessionId: string, root?: string): QueuedSession[] {
    const all = this.#sessions.get(sessionId) ?? [];
    return root === undefined ? all : all.filter((queued) => queued.writer.root === root);
  }

  #open(root: string, id: string): QueuedSession {
    const existing = this.#find(id, root)[0];
    if (existing) return existing;
    const writer = new SessionWriter(root, id, (changes) => {
      const { pending } = queued;
      if (pending && 'take' in pending) Object.assign(pending, changeSnapshot(pending, changes));
    });
    const queued: QueuedSession = { writer };
    this.#sessions.set(id, [...this.#find(id), queued]);
    return queued;
  }
}

function changeSnapshot(snapshot: Snapshot, changes: SessionMetadataChanges): Snapshot {
  if ('changes' in snapshot) return { changes: { ...snapshot.changes, ...changes } };
  const { take } = snapshot;
  return { take: () => ({ ...take(), ...changes }) };
}

export const sessionPersistenceQueue = new SessionPersistenceQueue();
