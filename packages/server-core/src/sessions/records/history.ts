import { DEFAULT_TOKEN_USAGE, messageToStored, storedToMessage } from '@velto/core/index';
import { sessionPersistenceQueue } from '@velto/shared/sessions/persistence-queue';
import { loadSession } from '@velto/shared/sessions/storage';
import { pickSessionFields, type StoredSession } from '@velto/shared/sessions/types';
import type { SessionEngine } from '../engine.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** The queue writes after a pause; a busy turn makes none, and a crash would cost all of it. */
const MAX_UNSAVED_MS = 700;

/** The way of a session's messages from its file into memory and back. */
export class SessionHistory {
  readonly #engine: SessionEngine;
  readonly #unsaved = new Map<string, NodeJS.Timeout>();

  constructor(engine: SessionEngine) {
    this.#engine = engine;
  }

  /**
   * Reading is synchronous, so a window that opens the session, a flag set on it and a message sent to it can never
   * read it twice or replay its waiting messages twice.
   */
  ensureLoaded(session: ManagedSession): void {
    if (session.messagesLoaded) return;
    const stored = session.isDeleted ? null : loadSession(session.workspace.rootPath, session.id);
    if (stored) this.#take(session, stored);
    session.messagesLoaded = true;
  }

  #take(session: ManagedSession, stored: StoredSession): void {
    session.messages = stored.messages.map(storedToMessage);
    session.tokenUsage = stored.tokenUsage;
    // The only header field that lists leave out.
    session.pendingPlanExecution = stored.pendingPlanExecution;
    const waiting = session.messages.filter(({ role, isQueued }) => role === 'user' && isQueued);
    if (!waiting.length) return;
    sessionLogger().info(`Recovering ${waiting.length} queued message(s) for session ${session.id}`);
    for (const { content, id, attachments } of waiting) {
      session.messageQueue.push({ message: content, messageId: id, storedAttachments: attachments });
    }
    this.#engine.inbox.scheduleNext(session);
  }

  persist(session: ManagedSession): void {
    if (session.isDeleted) return;
    try {
      this.ensureLoaded(session);
      sessionPersistenceQueue.enqueue(snapshot(session));
    } catch (error) {
      sessionLogger().error(`Failed to queue session ${session.id} for persistence:`, error);
      return;
    }
    if (this.#unsaved.has(session.id)) return;
    this.#unsaved.set(
      session.id,
      setTimeout(() => void this.flush(session.id), MAX_UNSAVED_MS),
    );
  }

  /** Settles when the session's latest state is on disk. */
  async flush(sessionId: string): Promise<void> {
    clearTimeout(this.#unsaved.get(sessionId));
    this.#unsaved.delete(sessionId);
    await sessionPersistenceQueue.flush(sessionId);
  }

  async save(session: ManagedSession): Promise<void> {
    this.persist(session);
    await this.flush(session.id);
  }

  async flushAll(): Promise<void> {
    for (const timer of this.#unsaved.values()) clearTimeout(timer);
    this.#unsaved.clear();
    await sessionPersistenceQueue.flushAll();
  }

  /** Refuses every later write, then waits for the running one, which would bring the removed folder back. */
  async abandon(session: ManagedSession): Promise<void> {
    session.isDeleted = true;
    clearTimeout(this.#unsaved.get(session.id));
    this.#unsaved.delete(session.id);
    sessionPersistenceQueue.cancel(session.id, session.workspace.rootPath);
    await sessionPersistenceQueue.flush(session.id);
  }
}

function snapshot(session: ManagedSession): StoredSession {
  const now = Date.now();
  return {
    ...pickSessionFields(session),
    id: session.id,
    workspaceRootPath: session.workspace.rootPath,
    createdAt: session.createdAt ?? now,
    lastUsedAt: now,
    messages: session.messages.filter(({ role }) => role !== 'status').map(messageToStored),
    tokenUsage: session.tokenUsage ?? { ...DEFAULT_TOKEN_USAGE },
  };
}
