import { toKeptAttachment, type Message } from '@velto/core/index';
import { asksTheUser, purposeOfSent } from '@velto/core/message-rules';
import { isWordlessCommand } from '@velto/core/wordless-command';
import { resolveMidStreamBehavior } from '@velto/shared/config/llm/llm-connections';
import { requirePlaceNotTaken } from '@velto/shared/utils/disk/workspace-presence';
import { engineError, say } from '@velto/shared/i18n/say';
import { isToldToEnd } from '../../platform/end-signals.ts';
import type { SessionParts } from '../agents/session-parts.ts';
import { resolveContext } from '../records/backend-context.ts';
import { besidesCommands, createMessage, createNotice, isCommand } from '../records/message-records.ts';
import { sessionLogger, sessionRuntimeHooks } from '../runtime-hooks.ts';
import { partClearing } from './part-clearing.ts';
import type { ManagedSession, QueuedSend, SendRequest, Turn } from '../types.ts';
import { claimAutoRetryPending, toGoOn } from './turn-retries.ts';
import type { Turns } from './turns.ts';
import { endWait } from './waiting-messages.ts';
import { BEFORE_REQUEST, noteOnUnseen, STILL_UNANSWERED } from './notes-for-agents.ts';

type Engine = SessionParts & { turns: Turns };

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
    const { signals } = engine;
    signals.on('messagesWait', (session) => this.scheduleNext(session));
    signals.on('turnOver', (session) => this.processNextQueuedMessage(session.id));
    signals.on('agentFree', (session) => void this.followAgent(session));
    signals.on('signInRefused', (session, turn, errorCode) => void this.#retryAuth(session, turn, errorCode));
  }

  /** Settles when the message waits in the queue, or when its turn has ended. */
  async send(sessionId: string, request: SendRequest): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    const reading = session && this.#engine.history.readAhead(session);
    if (reading) await reading;
    if (!session || session.isDeleted) throw engineError('engine.session.notFound', { id: sessionId });
    requirePlaceNotTaken(session.workspace.rootPath);
    this.#engine.history.ensureLoaded(session);
    const { onAck, ...asked } = request;
    const given = { ...asked, purpose: asked.purpose ?? purposeOfSent(asked.message, session.messages) };
    const repeated = given.options?.messageId;
    if (repeated && session.messages.some(({ id }) => id === repeated)) return onAck?.(repeated);
    const parts = partClearing(request);
    if (parts && resolveContext(session).provider === 'anthropic') {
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
    if (passesOverRequests(send)) this.#engine.requests.cancelAll(session);
    if (session.isProcessing || session.messageQueue.length > 0) return this.#addToTurnOrQueue(session, send, onAck);

    // Stored together with the message, so that no crash can come between the two.
    session.isTurnRunning = true;
    const messageId = this.#storeUserMessage(session, send, 'accepted');
    const turn = this.#engine.turns.start(session, { ...send, messageId });
    await this.#acknowledge(session, messageId, onAck);
    await this.#engine.turns.run(session, turn);
  }

  /** Sends a message on the user's behalf and settles once it is stored. */
  resume(session: ManagedSession, request: Omit<SendRequest, 'onAck'>): Promise<void> {
    return new Promise((resolve, reject) => {
      this.send(session.id, { ...request, onAck: () => resolve() }).then(resolve, reject);
    });
  }

  /**
   * A message of another agent, or the end of a flow. The agent would else take it for the user's yes to its plan, or
   * for their answer.
   */
  async report(session: ManagedSession, request: Omit<SendRequest, 'onAck' | 'options'>): Promise<void> {
    const { history } = this.#engine;
    await history.readAhead(session);
    history.ensureLoaded(session);
    const last = besidesCommands(session.messages).findLast((other) => other.role === 'user' || asksTheUser(other));
    const options = last && asksTheUser(last) ? { context: STILL_UNANSWERED } : undefined;
    return this.resume(session, { ...request, options });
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
    // A turn that is about to run again, with fresh credentials, has ended.
    if (!turn?.hasOutput || turn.ended || turn.steered || session.stopRequested) return false;
    const connection = resolveContext(session).connection;
    if (!connection || resolveMidStreamBehavior(connection) !== 'steer') return false;
    return agent?.redirect?.(message) ?? false;
  }

  #storeUserMessage(
    session: ManagedSession,
    { message: content, storedAttachments, options, purpose }: QueuedSend,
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
    await this.#engine.agents.starts.letPass(this.#engine.history.secure(session, messageId));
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
      // A plan or question can cut such a turn off before its first word, and the next one takes its place.
      const last = session.messages.at(-1);
      const isSaid = last?.statusType === 'unprompted_turn';
      const notice = { statusType: 'unprompted_turn' };
      const message = isSaid ? last : createNotice(say('engine.notice.afterBackgroundWork'), notice);
      if (!isSaid) session.messages.push(message);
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
    await endWait(this.#engine, session, send, 'processing');
    await this.#runUnattended(session, turn);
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

  async #retryAuth(session: ManagedSession, failed: Turn, errorCode: string): Promise<void> {
    const { turns, agents, events } = this.#engine;
    try {
      await agents.dispose(session, 'auth retry');
      if (session.isDeleted) return;
      if (session.stopRequested) return turns.onProcessingStopped(session.id, 'interrupted');
      turns.setProcessing(session, false);
      await turns.run(session, turns.start(session, toGoOn(session, failed)));
    } catch (error) {
      sessionRuntimeHooks().captureException(error, { errorSource: 'auth-retry', sessionId: session.id });
      const { words: text, said } = say('engine.auth.checkCredentials');
      const record = createMessage('error', text, { said, errorCode });
      session.messages.push(record);
      events.emit(session, 'error', { error: text, said, timestamp: record.timestamp });
      turns.onProcessingStopped(session.id, 'error');
    } finally {
      failed.over.resolve();
    }
  }
}
