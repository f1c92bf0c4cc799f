import type { StoredAttachment } from '@velto/core/index';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import { resolveMidStreamBehavior } from '@velto/shared/config/llm-connections';
import type { SendMessageOptions } from '@velto/shared/protocol/sessions';
import { monotonic } from '../clock.ts';
import type { SessionEngine } from '../engine.ts';
import { createMessage } from './message-records.ts';
import { sessionLogger, sessionRuntimeHooks } from '../runtime-hooks.ts';
import { claimAutoRetryPending } from './turn-retries.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';

type Engine = Pick<SessionEngine, 'sessions' | 'events' | 'history' | 'agents' | 'turns'>;

export interface SendRequest {
  message: string;
  attachments?: AgentAttachment[];
  storedAttachments?: StoredAttachment[];
  options?: SendMessageOptions;
  /** Called once, when the message is on disk and before the agent is built. */
  onAck?: (messageId: string) => void;
}

/** Takes the messages to the agents: each starts a turn, joins the running one, or waits for its own. */
export class Inbox {
  readonly #engine: Engine;
  #isClosed = false;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** Settles when the message waits in the queue, or when its turn has ended. */
  async send(sessionId: string, request: SendRequest): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session || session.isDeleted) throw new Error(`Session ${sessionId} not found`);
    this.#engine.history.ensureLoaded(session);
    const { onAck, ...send } = request;
    if (claimAutoRetryPending(session, send.message) === 'drop') {
      const running = session.turn?.send.messageId;
      if (running) onAck?.(running);
      return;
    }
    if (session.isProcessing || session.messageQueue.length > 0) return this.#addToTurnOrQueue(session, send, onAck);

    const messageId = this.#storeUserMessage(session, send, 'accepted');
    const turn = this.#engine.turns.start(session, { ...send, messageId });
    await this.#acknowledge(session, messageId, onAck);
    await this.#engine.turns.run(session, turn);
  }

  async #addToTurnOrQueue(session: ManagedSession, send: QueuedSend, onAck: SendRequest['onAck']): Promise<void> {
    const steered = this.#steer(session, send);
    const messageId = this.#storeUserMessage(session, send, steered ? 'accepted' : 'queued');
    if (steered && session.turn) session.turn.steered = { ...send, messageId };
    else {
      session.messageQueue.push({ ...send, messageId });
      this.scheduleNext(session);
    }
    await this.#acknowledge(session, messageId, onAck);
  }

  /** Hands the message to the running turn, where the backend can take it. */
  #steer(session: ManagedSession, { message, attachments, storedAttachments, options }: QueuedSend): boolean {
    const { turn, agent } = session;
    if (attachments?.length || storedAttachments?.length || session.messageQueue.length > 0) return false;
    // Skills and files that a message names are looked up when a turn starts with it.
    if (options?.skillSlugs?.length || options?.badges?.length) return false;
    if (!turn?.hasOutput || turn.steered || turn.handedOff || session.stopRequested) return false;
    const connection = this.#engine.agents.resolveContext(session).connection;
    if (!connection || resolveMidStreamBehavior(connection) !== 'steer') return false;
    return agent?.redirect?.(message) ?? false;
  }

  #storeUserMessage(
    session: ManagedSession,
    { message: content, storedAttachments, options }: QueuedSend,
    status: 'accepted' | 'queued',
  ): string {
    const message = createMessage('user', content, {
      attachments: storedAttachments?.length ? storedAttachments : undefined,
      badges: options?.badges?.length ? options.badges : undefined,
      isQueued: status === 'queued' || undefined,
    });
    // A briefing is between us and the agent; the user did not write it.
    if (options?.hidden) return message.id;
    session.lastMessageAt = message.timestamp;
    session.lastMessageRole = 'user';
    this.#engine.history.add(session, message);
    const { optimisticMessageId } = options ?? {};
    this.#engine.events.emit(session, 'user_message', { message, status, optimisticMessageId });
    return message.id;
  }

  /** What the user is told has been accepted must survive a crash in the next moment. */
  async #acknowledge(session: ManagedSession, messageId: string, onAck: SendRequest['onAck']): Promise<void> {
    await this.#engine.turns.starts.letPass(this.#engine.history.secure(session, messageId));
    onAck?.(messageId);
  }

  /** Replays waiting messages of an idle session on the next pass of the event loop. */
  scheduleNext(session: ManagedSession): void {
    if (session.isProcessing) return;
    setImmediate(() => {
      // A turn that is still winding down starts the next one itself.
      if (!session.turn || session.turn.ended) this.processNextQueuedMessage(session.id);
    });
  }

  /** Messages that wait stay stored as waiting, for the next start of the application. */
  close(): void {
    this.#isClosed = true;
  }

  processNextQueuedMessage(sessionId: string): void {
    const session = this.#engine.sessions.get(sessionId);
    if (this.#isClosed || !session || session.isProcessing || session.isDeleted) return;
    const next = session.messageQueue.shift();
    if (next) void this.#replay(session, next);
  }

  /** Starts a turn with a message that is already in the history. */
  async #replay(session: ManagedSession, send: QueuedSend): Promise<void> {
    const { messageId } = send;
    sessionLogger().info('replay queued', messageId, `${session.messageQueue.length} left`);
    const turn = this.#engine.turns.start(session, send);
    turn.isReplay = true;
    const index = session.messages.findIndex(({ id }) => id === messageId);
    const [message] = index < 0 ? [] : session.messages.splice(index, 1);
    if (message) {
      // It waited among the records of the turn before; its own answer has to follow it.
      session.messages.push(message);
      delete message.isQueued;
      message.timestamp = monotonic();
      this.#engine.history.persist(session);
      const { optimisticMessageId } = send.options ?? {};
      this.#engine.events.emit(session, 'user_message', { message, status: 'processing', optimisticMessageId });
    }
    try {
      await this.#engine.turns.run(session, turn);
    } catch (error) {
      sessionLogger().error('replay failed', error);
      sessionRuntimeHooks().captureException(error, { errorSource: 'chat-queue', sessionId: session.id });
      this.#engine.turns.onProcessingStopped(session.id, 'error');
    }
  }

  /** A message that was to be steered into a turn, but found no opening, gets a turn of its own. */
  queueUndelivered(session: ManagedSession, text: string): void {
    const send = session.turn?.steered;
    session.messageQueue.unshift({ ...send, message: text });
    const message = session.messages.find(({ id }) => id === send?.messageId);
    if (!message) return;
    message.isQueued = true;
    // The window that sent it knows it by its own id only, and would otherwise show it twice.
    const { optimisticMessageId } = send?.options ?? {};
    this.#engine.events.emit(session, 'user_message', { message, status: 'queued', optimisticMessageId });
  }

  dropQueue(session: ManagedSession): string[] {
    const queued = session.messageQueue.splice(0);
    const ids = new Set(queued.map(({ messageId }) => messageId));
    if (queued.length) session.messages = session.messages.filter(({ id }) => !ids.has(id));
    return queued.filter(({ options }) => !options?.hidden).map(({ message }) => message);
  }
}
