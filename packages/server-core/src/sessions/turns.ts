import type { StoredAttachment } from '@velto/core/index';
import type { AbortReason, AgentAttachment, AgentEvent } from '@velto/shared/agent/backend/types';
import { resolveKeepBackgroundTasksAlive } from '@velto/shared/agent/claude/keep-alive';
import { resolveMidStreamBehavior } from '@velto/shared/config/llm-connections';
import type { SendMessageOptions, SessionStopReason } from '@velto/shared/protocol/sessions';
import { AgentStarts } from './agent-starts.ts';
import { applyAgentEvent, changesHistory, completeStreaming } from './agent-events.ts';
import { AUTO_RETRY_WINDOW_MS, claimAutoRetryPending } from './auto-retry.ts';
import { monotonic } from './clock.ts';
import { completionUsage, emptyRunUsage } from './completion.ts';
import type { SessionEngine } from './engine.ts';
import { createMessage, lastFinalReply, settleOpenTools } from './message-records.ts';
import { sessionLogger, sessionRuntimeHooks } from './runtime-hooks.ts';
import { createAgentEventHost } from './turn-host.ts';
import type { ManagedSession, QueuedSend, Turn } from './types.ts';

/** How long an agent may take to stop before the engine goes on without it. */
const STOP_PATIENCE_MS = 5_000;

/** After a question or a plan the agent only winds down; more of its text would follow the card it just showed. */
const WIND_DOWN_EVENTS: ReadonlySet<AgentEvent['type']> = new Set([
  'tool_result',
  'task_backgrounded',
  'shell_backgrounded',
  'task_completed',
  'shell_killed',
  'complete',
]);

/** The user sent it long ago and may have gone on to something else, so the message offers to send it again. */
const replayFailure = (originalError: string): AgentEvent => ({
  type: 'typed_error',
  error: {
    code: 'queued_message_replay_failed',
    title: 'Queued message could not be sent',
    message:
      'A message you sent while the agent was running could not be re-sent automatically. Tap retry to send it now.',
    actions: [{ key: 'r', label: 'Retry', action: 'retry' }],
    canRetry: true,
    originalError,
  },
});

export interface SendRequest {
  message: string;
  attachments?: AgentAttachment[];
  storedAttachments?: StoredAttachment[];
  options?: SendMessageOptions;
  /** Called once, when the message is on disk and before the agent is built. */
  onAck?: (messageId: string) => void;
}

/**
 * Runs the agents: one turn at a time for each session, from a user message to the agent's complete answer.
 * Messages that arrive meanwhile wait in the session's queue.
 */
export class Turns {
  readonly #engine: SessionEngine;
  readonly #starts = new AgentStarts();
  /** Whether background work outlives the turn that started it. */
  readonly keepBackgroundTasksAlive = resolveKeepBackgroundTasksAlive();

  constructor(engine: SessionEngine) {
    this.#engine = engine;
  }

  /** Settles when the message waits in the queue, or when its turn has ended. */
  async send(sessionId: string, request: SendRequest): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) throw new Error(`Session ${sessionId} not found`);
    this.#engine.history.ensureLoaded(session);
    const { onAck, ...send } = request;
    if (claimAutoRetryPending(session, send.message) === 'drop') {
      const running = session.turn?.send.messageId;
      if (running) onAck?.(running);
      return;
    }
    if (session.isProcessing || session.messageQueue.length > 0) return this.#addToTurnOrQueue(session, send, onAck);

    const messageId = this.#storeUserMessage(session, send, 'accepted');
    const turn = this.#startTurn(session, { ...send, messageId });
    await this.#acknowledge(session, messageId, onAck);
    await this.#run(session, turn);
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
  #steer(session: ManagedSession, { message, attachments, storedAttachments }: QueuedSend): boolean {
    const { turn, agent } = session;
    if (attachments?.length || storedAttachments?.length || session.messageQueue.length > 0) return false;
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
    session.messages.push(message);
    session.lastMessageAt = message.timestamp;
    session.lastMessageRole = 'user';
    this.#engine.history.persist(session);
    const { optimisticMessageId } = options ?? {};
    this.#engine.events.emit(session, 'user_message', { message, status, optimisticMessageId });
    return message.id;
  }

  /** What the user is told has been accepted must survive a crash in the next moment. */
  async #acknowledge(session: ManagedSession, messageId: string, onAck: SendRequest['onAck']): Promise<void> {
    await this.#starts.letPass(this.#engine.history.flush(session.id));
    onAck?.(messageId);
  }

  #startTurn(session: ManagedSession, send: QueuedSend): Turn {
    const turn: Turn = {
      send,
      previous: session.turn?.stream,
      handedOff: false,
      ended: false,
      hasOutput: false,
      failed: false,
      over: Promise.withResolvers(),
    };
    session.turn = turn;
    session.turnStartFinalMessageId = lastFinalReply(session.messages)?.id;
    session.stopRequested = false;
    session.processingGeneration++;
    this.#engine.events.startTurn(session.id);
    this.setProcessing(session, true);
    if (!session.connectionLocked) {
      session.connectionLocked = true;
      this.#engine.history.persist(session);
    }
    this.#engine.titles.startForFirstMessage(session, send);
    return turn;
  }

  setProcessing(session: ManagedSession, isProcessing: boolean): void {
    if (session.isProcessing === isProcessing) return;
    session.isProcessing = isProcessing;
    if (isProcessing) sessionRuntimeHooks().onSessionStarted();
    else sessionRuntimeHooks().onSessionStopped();
  }

  async #run(session: ManagedSession, turn: Turn): Promise<void> {
    let failure: unknown;
    try {
      await this.#awaitPrevious(session, turn);
      turn.stream = this.#stream(session, turn);
      await Promise.race([turn.stream, turn.over.promise]);
    } catch (error) {
      failure = error;
    }
    // A turn that is run again or was given up ends elsewhere.
    if (turn.ended) return turn.over.promise;
    // One that handed over and was followed by another must not end that one.
    if (session.turn !== turn) return;
    if (failure !== undefined) this.#reportFailure(session, turn, failure);
    const failed = turn.failed || failure !== undefined;
    this.onProcessingStopped(session.id, session.stopRequested ? 'interrupted' : failed ? 'error' : 'complete');
  }

  /** After a question the user can answer faster than the agent winds down, and it takes one turn at a time. */
  async #awaitPrevious(session: ManagedSession, turn: Turn): Promise<void> {
    if (!turn.previous) return;
    const patience = Promise.withResolvers<'late'>();
    const timer = setTimeout(() => patience.resolve('late'), STOP_PATIENCE_MS);
    const outcome = await Promise.race([turn.previous.catch(() => {}), patience.promise]);
    clearTimeout(timer);
    turn.previous = undefined;
    if (outcome === 'late') await this.#engine.agents.dispose(session, 'the last turn did not wind down');
  }

  async #stream(session: ManagedSession, turn: Turn): Promise<void> {
    await this.#starts.next();
    const agent = await this.#engine.agents.getOrCreate(session);
    if (turn.ended || session.stopRequested) return;
    const { message, attachments, storedAttachments, options } = turn.send;
    const files = this.#engine.agents.usableAttachments(session, attachments ?? storedAttachments);
    const host = createAgentEventHost(this.#engine, session);
    for await (const event of agent.chat(message, files, { skillSlugs: options?.skillSlugs })) {
      if (turn.ended) return;
      if ((turn.handedOff || session.stopRequested) && !WIND_DOWN_EVENTS.has(event.type)) continue;
      turn.hasOutput = true;
      if (event.type === 'error' || event.type === 'typed_error') turn.failed = true;
      applyAgentEvent(session, event, host);
      if (changesHistory(event)) this.#engine.history.persist(session);
    }
  }

  #reportFailure(session: ManagedSession, turn: Turn, failure: unknown): void {
    sessionLogger().error(`Turn of session ${session.id} failed:`, failure);
    if (session.stopRequested) return;
    const message = failure instanceof Error ? failure.message : String(failure);
    const event: AgentEvent = turn.isReplay ? replayFailure(message) : { type: 'error', message };
    applyAgentEvent(session, event, createAgentEventHost(this.#engine, session));
  }

  /** The one end of every turn. */
  onProcessingStopped(sessionId: string, reason: SessionStopReason): void {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return;
    const { events, history, background, requests, readState, completion } = this.#engine;
    sessionLogger().info(`Processing stopped for session ${sessionId}: ${reason}`);
    const { turn } = session;
    if (turn) turn.ended = true;
    requests.settleNeedsUser(session);
    this.#closeRecords(session, reason);
    this.setProcessing(session, false);
    session.stopRequested = false;
    if (!this.keepBackgroundTasksAlive) background.markOrphaned(session, 'turn ended');

    const final = lastFinalReply(session.messages);
    const isNewReply = final !== undefined && final.id !== session.turnStartFinalMessageId;
    session.turnStartFinalMessageId = undefined;
    if (reason === 'complete' && isNewReply) readState.replied(session);
    if (reason === 'complete' && session.systemPromptPreset === 'mini' && session.sessionStatus !== 'done') {
      sessionLogger().info(`Auto-completing mini agent session ${sessionId}`);
      this.#engine.properties.setStatus(session, 'done');
    }
    this.#queueAutoRetry(session, reason);

    if (session.messageQueue.length > 0) {
      this.processNextQueuedMessage(sessionId);
    } else {
      const { tokenUsage, hasUnread } = session;
      const backgroundTasksAlive = this.keepBackgroundTasksAlive;
      events.emit(session, 'complete', { tokenUsage, hasUnread, backgroundTasksAlive });
      completion.emit({
        sessionId,
        workspaceId: session.workspace.id,
        reason,
        finalMessageId: final?.id,
        finalText: final?.content,
        tokenUsage: tokenUsage && completionUsage(tokenUsage, turn?.run ?? emptyRunUsage()),
      });
    }
    history.persist(session);
    turn?.over.resolve();
  }

  #closeRecords(session: ManagedSession, reason: SessionStopReason): void {
    completeStreaming(session, createAgentEventHost(this.#engine, session));
    const outcome = reason === 'complete' || reason === 'error' ? reason : 'interrupted';
    settleOpenTools(session.messages, outcome);
  }

  // The queue.

  /** Replays waiting messages of an idle session on the next pass of the event loop. */
  scheduleNext(session: ManagedSession): void {
    if (session.isProcessing) return;
    setImmediate(() => {
      // A turn that is still winding down starts the next one itself.
      if (!session.turn || session.turn.ended) this.processNextQueuedMessage(session.id);
    });
  }

  processNextQueuedMessage(sessionId: string): void {
    const session = this.#engine.sessions.get(sessionId);
    if (!session || session.isProcessing || session.isDeleted) return;
    const next = session.messageQueue.shift();
    if (next) void this.#replay(session, next);
  }

  /** Starts a turn with a message that is already in the history. */
  async #replay(session: ManagedSession, send: QueuedSend): Promise<void> {
    const { messageId } = send;
    sessionLogger().info('replay queued', messageId, `${session.messageQueue.length} left`);
    const turn = this.#startTurn(session, send);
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
      await this.#run(session, turn);
    } catch (error) {
      sessionLogger().error('replay failed', error);
      sessionRuntimeHooks().captureException(error, { errorSource: 'chat-queue', sessionId: session.id });
      this.onProcessingStopped(session.id, 'error');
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

  // Stopping.

  async cancelProcessing(sessionId: string, silent = false, { userStop = !silent } = {}): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return;
    const { background, events, history } = this.#engine;
    if (!session.isProcessing) {
      if (userStop) background.announceOrphaned(session, background.markOrphaned(session, 'user stop (session idle)'));
      return;
    }
    sessionLogger().info('Cancelling processing for session:', sessionId);
    const queuedMessages = this.#dropQueue(session);
    const isFirstStop = !session.stopRequested;
    session.stopRequested = true;
    if (isFirstStop) session.agent?.forceAbort('user_stop');
    this.#closeRecords(session, 'interrupted');
    const message = silent || !isFirstStop ? undefined : createMessage('info', 'Response interrupted');
    if (message) session.messages.push(message);
    events.emit(session, 'interrupted', {
      message,
      queuedMessages: queuedMessages.length ? queuedMessages : undefined,
    });
    history.persist(session);
    if (isFirstStop && session.turn) this.#forceEnd(session, session.turn);
  }

  #dropQueue(session: ManagedSession): string[] {
    const queued = session.messageQueue.splice(0);
    const ids = new Set(queued.map(({ messageId }) => messageId));
    if (queued.length) session.messages = session.messages.filter(({ id }) => !ids.has(id));
    return queued.filter(({ options }) => !options?.hidden).map(({ message }) => message);
  }

  #forceEnd(session: ManagedSession, turn: Turn): void {
    const timer = setTimeout(() => {
      if (turn.ended || session.turn !== turn) return;
      sessionLogger().warn('Generator did not complete after stop request, forcing cleanup');
      // Its next turn would run beside the one that does not end.
      void this.#engine.agents.dispose(session, 'forced stop');
      this.onProcessingStopped(session.id, 'timeout');
    }, STOP_PATIENCE_MS);
    void turn.over.promise.then(() => clearTimeout(timer));
  }

  /** Ends the turn on the agent's behalf: a plan, a question or a sign-in waits for the user. */
  handOff(session: ManagedSession, reason: AbortReason): void {
    const { turn, agent } = session;
    if (!session.isProcessing || !turn || !agent) return;
    turn.handedOff = true;
    agent.interruptForHandoff?.(reason);
    this.#closeRecords(session, 'complete');
    this.setProcessing(session, false);
    const backgroundTasksAlive = this.keepBackgroundTasksAlive;
    this.#engine.events.emit(session, 'complete', { tokenUsage: session.tokenUsage, backgroundTasksAlive });
  }

  // Turns that run again.

  /** Runs the turn once more with a new agent, which reads fresh credentials. At most once for a session. */
  attemptAuthRetry(session: ManagedSession, errorCode: string): boolean {
    const { turn } = session;
    if (session.authRetryAttempted || !turn || turn.ended) return false;
    session.authRetryAttempted = true;
    turn.ended = true;
    const message = 'Token expired, refreshing session…';
    this.#engine.events.emit(session, 'info', { message, timestamp: Date.now() });
    setImmediate(() => void this.#retryAuth(session, turn, errorCode));
    return true;
  }

  async #retryAuth(session: ManagedSession, failed: Turn, errorCode: string): Promise<void> {
    try {
      await this.#engine.agents.dispose(session, 'auth retry');
      if (session.isDeleted) return;
      if (session.stopRequested) return this.onProcessingStopped(session.id, 'interrupted');
      this.setProcessing(session, false);
      await this.#run(session, this.#startTurn(session, failed.send));
    } catch (error) {
      sessionRuntimeHooks().captureException(error, { errorSource: 'auth-retry', sessionId: session.id });
      const text = 'Authentication failed. Please check your credentials.';
      const record = createMessage('error', text, { errorCode });
      session.messages.push(record);
      this.#engine.events.emit(session, 'error', { error: text, timestamp: record.timestamp });
      this.onProcessingStopped(session.id, 'error');
    } finally {
      failed.over.resolve();
    }
  }

  /** The turn ends early because a source came online; its message has to run again with it. */
  armAutoRetry(session: ManagedSession): void {
    if (!session.turn) return;
    session.autoRetryPending = {
      content: session.turn.send.message,
      deadlineMs: Number.POSITIVE_INFINITY,
      committed: false,
    };
  }

  #queueAutoRetry(session: ManagedSession, reason: SessionStopReason): void {
    const { autoRetryPending: pending, turn } = session;
    if (!pending || pending.deadlineMs !== Number.POSITIVE_INFINITY) return;
    if (reason !== 'complete') {
      session.autoRetryPending = undefined;
      return;
    }
    pending.deadlineMs = Date.now() + AUTO_RETRY_WINDOW_MS;
    if (turn && claimAutoRetryPending(session, pending.content) === 'send') session.messageQueue.unshift(turn.send);
  }
}
