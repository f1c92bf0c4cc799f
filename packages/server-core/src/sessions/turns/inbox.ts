import { toKeptAttachment, type Message, type MessagePurpose, type StoredAttachment } from '@velto/core/index';
import { asksTheUser } from '@velto/core/message-rules';
import { isWordlessCommand } from '@velto/core/wordless-command';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import { resolveMidStreamBehavior } from '@velto/shared/config/llm/llm-connections';
import type { SendMessageOptions } from '@velto/shared/protocol/sessions';
import { say } from '@velto/shared/i18n/say';
import { isToldToEnd } from '../../platform/end-signals.ts';
import { monotonic } from '../clock.ts';
import type { SessionEngine } from '../engine.ts';
import { createMessage, createNotice, endWaiting, isCommand } from '../records/message-records.ts';
import { sessionLogger, sessionRuntimeHooks } from '../runtime-hooks.ts';
import { partClearing } from './part-clearing.ts';
import { claimAutoRetryPending } from './turn-retries.ts';
import type { ManagedSession, QueuedSend, Turn } from '../types.ts';
import { BEFORE_REQUEST, noteOnUnseen } from './written-earlier.ts';

type Engine = Pick<
  SessionEngine,
  'sessions' | 'events' | 'history' | 'agents' | 'turns' | 'completion' | 'requests' | 'auth' | 'sources'
>;

export interface SendRequest {
  message: string;
  attachments?: AgentAttachment[];
  storedAttachments?: StoredAttachment[];
  options?: SendMessageOptions;
  /** Other than a message that the user wrote. */
  purpose?: MessagePurpose;
  /** Called once, when the message is on disk and before the agent is built. */
  onAck?: (messageId: string) => void;
}

function withNote(send: QueuedSend, note: string | undefined): QueuedSend {
  if (!note || isCommand(send.message)) return send;
  const context = [send.options?.context, note].filter(Boolean).join('\n\n');
  return { ...send, options: { ...send.options, context } };
}

/** "/model" and its like say nothing to the agent, and the user still has to answer it. */
const passesOverRequests = ({ message, options }: QueuedSend): boolean =>
  !options?.hidden && !isWordlessCommand(message);

/** True when a plan or question waits that had not reached the sender yet. */
function comesUnseen({ messages }: ManagedSession, { options }: QueuedSend): boolean {
  const last = messages.findLast((message) => message.role === 'user' || asksTheUser(message));
  const seen = options?.seenRequestId;
  return last !== undefined && asksTheUser(last) && typeof seen === 'string' && seen !== last.id;
}

/** While a message waited. An answer has its place where it began, but can have ended later. */
function saidSince({ messages }: ManagedSession, messageId: string | undefined): Message[] {
  const index = messages.findIndex(({ id, isQueued }) => id === messageId && isQueued);
  const waiting = messages[index];
  return waiting ? messages.filter((other, place) => place > index || other.timestamp > waiting.timestamp) : [];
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
    const reading = session && this.#engine.history.readAhead(session);
    if (reading) await reading;
    if (!session || session.isDeleted) throw new Error(`Session ${sessionId} not found`);
    this.#engine.history.ensureLoaded(session);
    const { onAck, ...given } = request;
    const repeated = given.options?.messageId;
    if (repeated && session.messages.some(({ id }) => id === repeated)) return onAck?.(repeated);
    const parts = partClearing(request);
    if (parts && this.#engine.agents.resolveContext(session).provider === 'anthropic') {
      const [clearing, question] = parts;
      const isNew = session.messages.length === 0;
      if (isNew) return this.send(sessionId, { ...question, options: { ...question.options, ...clearing.options } });
      // At once, so that no other message can come between them.
      await Promise.all([this.send(sessionId, clearing), this.send(sessionId, question)]);
      return;
    }
    const send = comesUnseen(session, given) ? withNote(given, BEFORE_REQUEST) : given;
    if (claimAutoRetryPending(session, send.message) === 'drop') {
      const running = session.turn?.send.messageId;
      if (running) onAck?.(running);
      return;
    }
    if (passesOverRequests(send)) {
      this.#engine.requests.cancelOpenQuestions(session);
      this.#engine.auth.cancelOpen(session);
    }
    if (session.isProcessing || session.messageQueue.length > 0) return this.#addToTurnOrQueue(session, send, onAck);

    // Stored together with the message, so that no crash can come between the two.
    session.isTurnRunning = true;
    const messageId = this.#storeUserMessage(session, send, 'accepted');
    const turn = this.#engine.turns.start(session, { ...send, messageId });
    await this.#acknowledge(session, messageId, onAck);
    await this.#engine.turns.run(session, turn);
  }

  async #addToTurnOrQueue(session: ManagedSession, send: QueuedSend, onAck: SendRequest['onAck']): Promise<void> {
    const steered = this.#steer(session, send);
    const messageId = this.#storeUserMessage(session, send, 'queued');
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
    if (options?.skillSlugs?.length || options?.badges?.length || options?.context) return false;
    if (this.#engine.sources.comesTooLateFor(session, message)) return false;
    // The model would read it as words, and drop its work for them.
    if (isCommand(message)) return false;
    // One that is about to run again, with fresh credentials, has ended.
    if (!turn?.hasOutput || turn.ended || turn.steered || session.stopRequested) return false;
    const connection = this.#engine.agents.resolveContext(session).connection;
    if (!connection || resolveMidStreamBehavior(connection) !== 'steer') return false;
    return agent?.redirect?.(message) ?? false;
  }

  #storeUserMessage(
    session: ManagedSession,
    { message: content, storedAttachments, options, purpose = 'message' }: QueuedSend,
    status: 'accepted' | 'queued',
  ): string {
    const { skillSlugs, context, messageId } = options ?? {};
    const message = createMessage('user', content, {
      ...(messageId && { id: messageId }),
      purpose,
      attachments: storedAttachments?.length ? storedAttachments.map(toKeptAttachment) : undefined,
      badges: options?.badges?.length ? options.badges : undefined,
      ...(status === 'queued' && { isQueued: true, queuedWith: { skillSlugs, context } }),
    });
    // A briefing is between us and the agent; the user did not write it.
    if (options?.hidden) return message.id;
    session.lastMessageAt = message.timestamp;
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
    if (this.#isClosed || isToldToEnd() || !session || session.isProcessing || session.isDeleted) return;
    const next = session.messageQueue.shift();
    if (next) void this.#replay(session, next);
  }

  /** Opens a turn for an agent that went on by itself. Where a message is about to start one, that turn takes it in. */
  async followAgent(session: ManagedSession): Promise<void> {
    const isBusy = session.isProcessing || session.turn?.ended === false || session.messageQueue.length > 0;
    if (this.#isClosed || isBusy || session.isDeleted || !session.agent?.hasUnpromptedTurn?.()) return;
    const { turns, completion, events, history } = this.#engine;
    // Nobody would hear what it says now, and the next step of a run may be at work on the same files.
    if (completion.isAnswerHandedOn(session)) return session.agent.forceAbort();
    const turn = turns.start(session, { message: '', options: { hidden: true } });
    turn.isUnprompted = true;
    await history.tellWhenSaved(session, () => {
      const message = createNotice(say('engine.notice.afterBackgroundWork'), { statusType: 'unprompted_turn' });
      session.messages.push(message);
      events.emit(session, 'turn_started', { message });
    });
    await this.#runUnattended(session, turn);
  }

  /** Starts a turn with a message that is already in the history. */
  async #replay(session: ManagedSession, send: QueuedSend): Promise<void> {
    const { messageId } = send;
    sessionLogger().info('replay queued', messageId, `${session.messageQueue.length} left`);
    const turn = this.#engine.turns.start(session, withNote(send, noteOnUnseen(saidSince(session, messageId))));
    turn.isReplay = true;
    // The agent goes on with it all the same.
    if (passesOverRequests(send)) this.#engine.requests.cancelOpenQuestions(session);
    // Before the agent has it: stored as waiting, it would be carried out once more after a crash.
    await this.#endWaiting(session, send, 'processing');
    await this.#runUnattended(session, turn);
  }

  async #endWaiting(session: ManagedSession, send: QueuedSend, status: 'accepted' | 'processing'): Promise<void> {
    const message = session.messages.find(({ id }) => id === send.messageId);
    if (!message) return;
    await this.#engine.history.tellWhenSaved(session, () => {
      // One that runs again stays ahead of what was done for it, and of what the user has written since.
      if (message.isQueued) {
        // It waited among the records of what ran before; its own answer has to follow it.
        session.messages = [...session.messages.filter((one) => one !== message), message];
        endWaiting(message);
        message.timestamp = monotonic();
      }
      // The window that sent it knows it by its own id only, and would otherwise show it twice.
      const { optimisticMessageId } = send.options ?? {};
      this.#engine.events.emit(session, 'user_message', { message, status, optimisticMessageId });
    });
  }

  /** No caller waits for it who could be told of a failure. */
  async #runUnattended(session: ManagedSession, turn: Turn): Promise<void> {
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
    session.messageQueue.unshift({ ...takeSteered(session), message: text });
  }

  /** The model has read the message that was steered into its turn; until now it was stored as waiting. */
  markSteeringTaken(session: ManagedSession): void {
    const send = takeSteered(session);
    if (!send) return;
    // The answer before it may have looked like the turn's end.
    session.isTurnRunning = session.isProcessing || undefined;
    void this.#endWaiting(session, send, 'accepted');
  }

  /** Before a turn or its agent ends: a steered message was either read, or goes back into the queue. */
  settleSteering(session: ManagedSession): void {
    const steered = session.turn?.steered;
    if (!steered) return;
    const unread = session.agent ? session.agent.takeSteering?.() : steered.message;
    if (unread) this.queueUndelivered(session, unread);
    else this.markSteeringTaken(session);
  }

  /** The messages stay in the chat as if they had been read. */
  passOnWaiting(session: ManagedSession): void {
    this.#engine.history.ensureLoaded(session);
    this.settleSteering(session);
    for (const send of session.messageQueue.splice(0)) void this.#endWaiting(session, send, 'accepted');
  }

  dropQueue(session: ManagedSession): string[] {
    const queued = session.messageQueue.splice(0);
    const ids = new Set(queued.map(({ messageId }) => messageId));
    if (queued.length) session.messages = session.messages.filter(({ id }) => !ids.has(id));
    const texts = queued.filter(({ options }) => !options?.hidden).map(({ message }) => message);
    if (!session.pendingPlanExecution?.awaitingCompaction || !texts.includes('/compact')) return texts;
    // Any later compaction would set the plan off. The user pressed its button, and never typed the command.
    this.#engine.requests.dropUncompactedPlan(session);
    return texts.filter((text) => text !== '/compact');
  }
}

function takeSteered({ turn }: ManagedSession): QueuedSend | undefined {
  const steered = turn?.steered;
  if (turn) turn.steered = undefined;
  return steered;
}
