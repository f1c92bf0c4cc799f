import { existsSync, statSync } from 'node:fs';
import { DEFAULT_TOKEN_USAGE, messageToStored, storedToMessage, type Message } from '@velto/core/index';
import { readLastMessages } from '@velto/shared/sessions/format/last-messages';
import { extractPreview } from '@velto/shared/sessions/format/preview';
import { getSessionFilePath, getSessionPath } from '@velto/shared/sessions/paths';
import { sessionPersistenceQueue } from '@velto/shared/sessions/persistence-queue';
import { loadSession, loadSessionInSlices } from '@velto/shared/sessions/storage';
import { turnAnchorsSettled } from '@velto/shared/sessions/turn-anchors';
import { pickSessionFields, type SessionFields, type StoredSession } from '@velto/shared/sessions/types';
import { isValidStatusId, STATUS_CONFIG_FILE } from '@velto/shared/statuses/store';
import { getPassedOverFiles } from '@velto/shared/utils/disk/passed-over-files';
import { messageOf } from '@velto/shared/utils/message-of';
import { placeOf } from '@velto/shared/workspaces/places';
import { engineError, say, tell } from '@velto/shared/i18n/say';
import type { Ground } from '../ground.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { createMessage, settleAfterRestart, withReply } from './message-records.ts';
import type { ManagedSession } from '../types.ts';
import { noticeOfCutOff, planAfterRestart, runsElsewhere } from './cut-off.ts';
import { reconcileMode } from './permission-mode.ts';
import { registerSession } from './managed-session.ts';

/** The queue writes after a pause; a busy turn makes none, and a crash would cost all of it. */
const MAX_UNSAVED_MS = 700;
/** Each write is of the whole conversation: a long one, or a slow disk, takes its time less often. */
const MAX_SHARE_OF_TIME = 0.1;
/** How much of an answer that is arriving a crash may cost. */
const MAX_UNSAVED_TEXT_MS = 1_000;
/** How long a session waits that could not be written, as on a full disk. */
const RETRY_MS = 10_000;

/** A shorter conversation is written whole in about the time that one line takes. */
const APPEND_FROM_MESSAGES = 200;

/** What a file of this size takes to read, nobody notices. */
const READ_AHEAD_FROM_BYTES = 2 ** 20;

/** The way of a session's messages from its file into memory and back. */
export class SessionHistory {
  readonly #engine: Ground;
  readonly #unsaved = new Map<string, NodeJS.Timeout>();
  /** Sessions whose latest state exists in memory only. */
  readonly #unwritable = new Set<string>();
  #isDisposed = false;
  /** By message id: whether its line reached the file ahead of the next whole write. */
  readonly #appended = new Map<string, Promise<boolean>>();
  readonly #writeMs = new WeakMap<ManagedSession, number>();
  /** Sessions with text that is soon to be written. */
  readonly #arriving = new WeakSet<ManagedSession>();
  /** How its messages ended when it was last read or written. */
  readonly #storedEnds = new WeakMap<ManagedSession, { count: number; lastId?: string }>();
  readonly #readings = new Map<ManagedSession, Promise<void>>();

  constructor(engine: Ground) {
    this.#engine = engine;
  }

  /**
   * Reading is synchronous, so a window that opens the session, a flag set on it and a message sent to it can never
   * read it twice or replay its waiting messages twice. Throws when messages should be there and cannot be read.
   */
  ensureLoaded(session: ManagedSession): void {
    if (session.messagesLoaded) this.#catchUp(session);
    else this.#load(session);
  }

  /**
   * For a long conversation that nobody has opened: reads it while others are served, so that `ensureLoaded` finds it
   * there. Without a pause where there is nothing to wait for, so that what comes next can't be overtaken.
   */
  readAhead(session: ManagedSession): Promise<void> | undefined {
    const { id, workspace, messagesLoaded, isDeleted } = session;
    if (messagesLoaded || isDeleted) return undefined;
    const known = this.#readings.get(session);
    if (known) return known;
    const stats = statSync(getSessionFilePath(workspace.rootPath, id), { throwIfNoEntry: false });
    if (!stats || stats.size < READ_AHEAD_FROM_BYTES) return undefined;
    const reading = this.#readInSlices(session).finally(() => this.#readings.delete(session));
    this.#readings.set(session, reading);
    return reading;
  }

  async #readInSlices(session: ManagedSession): Promise<void> {
    const { id, workspace } = session;
    const stored = await loadSessionInSlices(workspace.rootPath, id);
    // Somebody could not wait for it.
    if (!stored || session.messagesLoaded || session.isDeleted) return;
    sessionPersistenceQueue.noteContent(workspace.rootPath, id);
    this.#take(session, stored);
    session.messagesLoaded = true;
  }

  /**
   * Another computer may have gone on with a resting session in a shared folder, and the next save would undo that.
   * A file that lacks what is known here is no continuation of it.
   */
  #catchUp(session: ManagedSession): void {
    const { id, workspace, messages, isProcessing, isDeleted, turn } = session;
    if (isProcessing || isDeleted || turn?.ended === false) return;
    if (!sessionPersistenceQueue.isReplaced(workspace.rootPath, id)) return;
    const stored = readStored(session);
    const ids = new Set(stored?.messages.map((message) => message.id));
    if (!stored || ids.size <= messages.length || !messages.every((message) => ids.has(message.id))) return;
    const known = new Set(messages.map((message) => message.id));
    // The agent that has answered here goes on with what it remembers itself.
    session.branchSeedFromMessageId ??= stored.messages.find((message) => !known.has(message.id))?.id;
    session.messages = stored.messages.map(storedToMessage);
    session.tokenUsage = stored.tokenUsage;
  }

  #load(session: ManagedSession): void {
    const { id, workspace, messageCount, isDeleted } = session;
    const stored = isDeleted ? undefined : readStored(session);
    // Taken for empty, it would replace the conversation that comes back with its drive.
    if (!stored && messageCount && !isDeleted) {
      throw engineError('engine.session.unreadable', { path: getSessionFilePath(workspace.rootPath, id) });
    }
    if (stored) this.#take(session, stored);
    session.messagesLoaded = true;
  }

  /** For a first look at a session that nobody has opened. Nothing where only the whole file can tell. */
  async peekAtEnd(session: ManagedSession): Promise<Message[] | undefined> {
    if (session.messagesLoaded) return undefined;
    const stored = await readLastMessages(getSessionFilePath(session.workspace.rootPath, session.id)).catch(() => []);
    const start = stored.findIndex(({ type }) => type === 'user');
    if (start < 0 || session.messagesLoaded) return undefined;
    const messages = stored.slice(start).map(storedToMessage);
    settleAfterRestart(messages);
    return messages;
  }

  #take(session: ManagedSession, stored: StoredSession): void {
    if (session.isUnreadable) this.#takeFields(session, stored);
    else this.#takeStatus(session, stored);
    this.#noteEnd(session, stored);
    followOtherAgent(session, stored);
    session.messages = stored.messages.map(storedToMessage);
    settleAfterRestart(session.messages);
    session.isTurnRunning = undefined;
    session.tokenUsage = stored.tokenUsage;
    // Nothing was cut off, and what waits there would be carried out twice.
    if (runsElsewhere(stored, session.workspace.id)) return;
    session.messages.push(...noticeOfCutOff(stored));
    // The only header field that lists leave out.
    session.pendingPlanExecution = planAfterRestart(stored);
    const waiting = session.messages.filter(({ role, isQueued }) => role === 'user' && isQueued);
    if (!waiting.length) return;
    sessionLogger().info(`Recovering ${waiting.length} queued message(s) for session ${session.id}`);
    for (const { content, id, attachments, purpose, queuedWith: options } of waiting) {
      session.messageQueue.push({ message: content, messageId: id, storedAttachments: attachments, purpose, options });
    }
    this.#engine.signals.raise('messagesWait', session);
  }

  /**
   * A start lists a session as "todo" while its workspace's file of statuses has a slip, or is on another branch. The
   * next save would make that last.
   */
  #takeStatus(session: ManagedSession, { sessionStatus }: StoredSession): void {
    const { id, workspace } = session;
    const { rootPath } = workspace;
    if (!sessionStatus || sessionStatus === session.sessionStatus || session.sessionStatus !== 'todo') return;
    // The user has just chosen it.
    if (sessionPersistenceQueue.isBusy(rootPath, id)) return;
    const list = placeOf(rootPath, STATUS_CONFIG_FILE);
    const isRead = existsSync(list) && !getPassedOverFiles().includes(list);
    if (isRead && !isValidStatusId(rootPath, sessionStatus)) return;
    session.sessionStatus = sessionStatus;
    this.#engine.events.emit(session, 'session_status_changed', { sessionStatus });
  }

  /**
   * The file is back that a listing could not read: the next save would put that listing's empty fields over its own.
   */
  #takeFields(session: ManagedSession, stored: StoredSession): void {
    const { events } = this.#engine;
    const { workspaceRootPath: _root, ...fields } = pickSessionFields(stored);
    const changes = { ...fields, preview: extractPreview(stored.messages) };
    Object.assign(session, changes, { isUnreadable: undefined });
    registerSession(this.#engine, session);
    events.emit(session, 'session_metadata_changed', { changes });
    // A window that shows the chat has asked already, and would show "Ask" for one that need not ask.
    events.emit(session, 'permission_mode_changed', reconcileMode(session));
  }

  /** With `changes`, only those are written while nobody has opened the session: its messages stay unread on disk. */
  persist(session: ManagedSession, changes?: Partial<SessionFields>): void {
    if (session.isDeleted) return;
    try {
      if (changes && !session.messagesLoaded) {
        sessionPersistenceQueue.enqueueChanges(session.workspace.rootPath, session.id, changes);
      } else {
        if (!session.messagesLoaded) this.#load(session);
        else if (changes) this.#catchUp(session);
        sessionPersistenceQueue.enqueueLive(session.workspace.rootPath, session.id, () => {
          const stored = snapshot(session);
          this.#noteEnd(session, stored);
          return stored;
        });
      }
    } catch (error) {
      sessionLogger().error(`Failed to queue session ${session.id} for persistence:`, error);
      return;
    }
    if (!this.#unsaved.has(session.id)) this.#flushLater(session, this.#pauseOf(session, MAX_UNSAVED_MS));
  }

  #noteEnd(session: ManagedSession, { messages }: StoredSession): void {
    this.#storedEnds.set(session, { count: messages.length, lastId: messages.at(-1)?.id });
  }

  #pauseOf = (session: ManagedSession, atLeast: number): number =>
    Math.max(atLeast, (this.#writeMs.get(session) ?? 0) / MAX_SHARE_OF_TIME);

  /**
   * For text that is arriving: a write for each piece of it would cost more than the piece. The last one counts too, as
   * an agent may fall silent in the middle.
   */
  persistNowAndThen(session: ManagedSession): void {
    if (this.#arriving.has(session)) return;
    this.#arriving.add(session);
    const save = () => {
      this.#arriving.delete(session);
      if (session.streaming && !this.#isDisposed) this.persistAtOnce(session);
    };
    setTimeout(save, this.#pauseOf(session, MAX_UNSAVED_TEXT_MS)).unref();
  }

  /** For what the next start has to know, also after a crash in the next moment, such as a question to the user. */
  persistAtOnce(session: ManagedSession): void {
    this.persist(session);
    void this.flush(session.id);
  }

  /** Adds a message at the end. `secure` has to follow. */
  add(session: ManagedSession, message: Message): void {
    session.messages.push(message);
    session.begunWith = undefined;
    this.#persistLast(session);
  }

  /**
   * For a change that the last message makes, or is. With `secure` after it, a long chat is not written whole for it.
   */
  #persistLast(session: ManagedSession): void {
    const { id, workspace, messages, streaming } = session;
    const [before, last] = messages.slice(-2);
    const known = this.#storedEnds.get(session);
    // The file may hold the message already, one that has gone, or the first half of an answer.
    const isNext = !streaming && known?.lastId === before?.id && known?.count === messages.length - 1;
    if (last && isNext && messages.length > APPEND_FROM_MESSAGES) {
      this.#appended.set(last.id, sessionPersistenceQueue.append(workspace.rootPath, id, messageToStored(last)));
    }
    this.persist(session);
  }

  /** Like `flush`, but settles as soon as this added message is on disk. */
  async secure(session: ManagedSession, messageId: string): Promise<void> {
    const appended = this.#appended.get(messageId);
    this.#appended.delete(messageId);
    if (!appended || !(await appended)) await this.flush(session.id);
  }

  /**
   * Makes a change of which the windows hear once it is on the disk: a crash then takes back nothing that they showed.
   */
  async tellWhenSaved(session: ManagedSession, change: () => void): Promise<void> {
    const saved = Promise.withResolvers<void>();
    this.#engine.events.hold(session.id, () => saved.promise);
    try {
      change();
      this.#persistLast(session);
      await this.secure(session, session.messages.at(-1)?.id ?? '');
    } finally {
      saved.resolve();
    }
  }

  #flushLater({ id }: ManagedSession, delay: number): void {
    clearTimeout(this.#unsaved.get(id));
    if (this.#isDisposed) return;
    this.#unsaved.set(id, setTimeout(() => void this.flush(id), delay).unref());
  }

  /** Settles when the session's latest state is on disk, or could not be written; the windows are told of that. */
  async flush(sessionId: string): Promise<void> {
    clearTimeout(this.#unsaved.get(sessionId));
    this.#unsaved.delete(sessionId);
    this.#requeue(sessionId);
    const start = performance.now();
    await sessionPersistenceQueue.flush(sessionId);
    const session = this.#engine.sessions.get(sessionId);
    if (!session || session.isDeleted) return;
    this.#writeMs.set(session, performance.now() - start);
    this.#noteOutcome(session);
  }

  /** The queue drops a snapshot whose write failed. */
  #requeue(sessionId: string): void {
    const session = this.#unwritable.has(sessionId) && this.#engine.sessions.get(sessionId);
    if (session) this.persist(session);
  }

  #noteOutcome(session: ManagedSession): void {
    const failure = this.#failureOf(session);
    if (failure === undefined) {
      if (this.#unwritable.delete(session.id)) this.#engine.events.emit(session, 'saved_again', {});
      return;
    }
    this.#flushLater(session, RETRY_MS);
    if (this.#unwritable.has(session.id)) return;
    this.#unwritable.add(session.id);
    const notice = tell({ message: say('engine.notice.notSaved', { reason: failure }) });
    const fields = { level: 'error', statusType: 'not_saved', timestamp: Date.now() } as const;
    this.#engine.events.emit(session, 'info', { ...notice, ...fields });
  }

  #failureOf({ id, workspace }: ManagedSession): string | undefined {
    const failure = sessionPersistenceQueue.getFailure(workspace.rootPath, id);
    return failure === undefined ? undefined : messageOf(failure);
  }

  /** Rejects when the change is not on disk. */
  async save(session: ManagedSession, changes?: Partial<SessionFields>): Promise<void> {
    if (!changes && !session.messagesLoaded) this.#load(session);
    this.persist(session, changes);
    await this.flush(session.id);
    const failure = session.isDeleted ? undefined : this.#failureOf(session);
    if (failure !== undefined) throw engineError('engine.session.notSaved', { id: session.id, reason: failure });
  }

  /** For a window that is about to close. Whether the disk has everything now, also what it has refused before. */
  async saveAll(): Promise<boolean> {
    await Promise.all([...new Set([...this.#unsaved.keys(), ...this.#unwritable])].map((id) => this.flush(id)));
    // Of a workspace that has been removed since, nobody would miss them.
    return ![...this.#unwritable].some((id) => this.#engine.sessions.has(id));
  }

  async flushAll(): Promise<void> {
    for (const sessionId of this.#unwritable) this.#requeue(sessionId);
    // The part of an answer that the user has seen outlives the end of the application.
    for (const session of this.#engine.sessions.values()) if (session.streaming) this.persist(session);
    for (const timer of this.#unsaved.values()) clearTimeout(timer);
    this.#unsaved.clear();
    await Promise.all([sessionPersistenceQueue.flushAll(), turnAnchorsSettled()]);
  }

  /** Tried again after the engine's end, a failed write would come into a folder that others use by then. */
  dispose(): void {
    this.#isDisposed = true;
    for (const timer of this.#unsaved.values()) clearTimeout(timer);
    this.#unsaved.clear();
  }

  /** Refuses every later write, then waits for the running one, which would bring the removed folder back. */
  async abandon(session: ManagedSession): Promise<void> {
    session.isDeleted = true;
    clearTimeout(this.#unsaved.get(session.id));
    this.#unsaved.delete(session.id);
    this.#unwritable.delete(session.id);
    sessionPersistenceQueue.cancel(session.id, session.workspace.rootPath);
    await sessionPersistenceQueue.flush(session.id);
    await turnAnchorsSettled(getSessionPath(session.workspace.rootPath, session.id));
  }
}

function readStored({ workspace, id }: ManagedSession): StoredSession | undefined {
  sessionPersistenceQueue.noteContent(workspace.rootPath, id);
  return loadSession(workspace.rootPath, id);
}

/**
 * Since the session was listed, an agent on another computer may have answered in it. Its own conversation is not here:
 * whoever tries to go on with it finds that out, and is told everything.
 */
function followOtherAgent(session: ManagedSession, { sdkSessionId, messages }: StoredSession): void {
  if (sdkSessionId === session.sdkSessionId) return;
  if (session.agent || !sdkSessionId) session.branchSeedFromMessageId ??= messages[0]?.id;
  else session.sdkSessionId = sdkSessionId;
}

/** The conversation with the answer that is being written, as far as it goes. */
export function withStreamingReply({ messages, streaming }: ManagedSession): Message[] {
  if (!streaming) return messages;
  const { text, turnId, parentToolUseId } = streaming;
  const reply = createMessage('assistant', text, { turnId, parentToolUseId, isStreaming: true });
  return withReply(messages, reply, streaming);
}

function snapshot(session: ManagedSession): StoredSession {
  const now = Date.now();
  return {
    ...pickSessionFields(session),
    turnRunsIn: session.isProcessing ? session.workspace.id : undefined,
    hasRunningShells: session.background.shellCommands.size > 0 || undefined,
    id: session.id,
    workspaceRootPath: session.workspace.rootPath,
    createdAt: session.createdAt ?? now,
    lastUsedAt: now,
    messages: withStreamingReply(session)
      .filter(({ role }) => role !== 'status')
      .map(messageToStored),
    tokenUsage: session.tokenUsage ?? { ...DEFAULT_TOKEN_USAGE },
  };
}
