import { setImmediate as nextTick } from 'node:timers/promises';
import { ERROR_DEFINITIONS } from '@velto/shared/agent/errors/definitions';
import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { resolveKeepBackgroundTasksAlive } from '@velto/shared/agent/claude/keep-alive';
import { mergeSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import type { SessionStopReason } from '@velto/shared/protocol/sessions';
import { type EngineText, reasonOf, say, tell } from '@velto/shared/i18n/say';
import { isToldToEnd } from '../../platform/end-signals.ts';
import { readStoredAttachments } from '../agents/agent-attachments.ts';
import { ConnectionError } from '../agents/connection-error.ts';
import type { SessionParts } from '../agents/session-parts.ts';
import { resolveContext } from '../records/backend-context.ts';
import { isCommand, lastFinalReply, settleOpenTools } from '../records/message-records.ts';
import { sessionLogger, sessionRuntimeHooks } from '../runtime-hooks.ts';
import { answeredWithout } from '../sources/session-sources.ts';
import type { ManagedSession, QueuedSend, Turn, TurnEnd } from '../types.ts';
import { applyAgentEvent, changesHistory, completeStreaming, endsTurn } from './agent-events.ts';
import { briefedAnew, noteMissingFolder, unansweredBefore } from './notes-for-agents.ts';
import { completionUsage, endOfTurns } from './completion.ts';
import { createAgentEventHost } from './turn-host.ts';
import { queueAutoRetry } from './turn-retries.ts';
import { settleSteering } from './waiting-messages.ts';

/** How long an agent may take to stop before the engine goes on without it. */
export const STOP_PATIENCE_MS = 5_000;

/** After a question or a plan the agent only winds down; more of its text would follow the card it just showed. */
const WIND_DOWN_EVENTS: ReadonlySet<AgentEvent['type']> = new Set([
  'tool_result',
  'task_backgrounded',
  'shell_backgrounded',
  'task_completed',
  'shell_killed',
  // Dropped, it would count as read.
  'steer_undelivered',
  'complete',
]);

/** Calls that we cut off ourselves are closed already; the agent reports each of them as refused by the user. */
const comesTooLate = (event: AgentEvent): boolean =>
  !WIND_DOWN_EVENTS.has(event.type) || (event.type === 'tool_result' && event.isError === true);

/** The user sent it long ago and may have gone on to something else, so the message offers to send it again. */
const replayFailure = (originalError: string): AgentEvent => {
  const code = 'queued_message_replay_failed';
  return { type: 'typed_error', error: tell({ code, ...ERROR_DEFINITIONS[code], originalError }) };
};

/** An agent that is told to end together with this process has not failed: the next start tells what was cut off. */
async function endsWithProcess(): Promise<boolean> {
  // A signal is heard after all else that came at the same moment.
  await nextTick();
  return isToldToEnd();
}

function failureEvent(failure: unknown, { isReplay }: Turn): AgentEvent {
  if (failure instanceof ConnectionError) return failure.event;
  const message = reasonOf(failure);
  return isReplay ? replayFailure(message.words) : { type: 'error', ...tell({ message }) };
}

/** Runs the agents: one turn at a time for each session, from a user message to the agent's complete answer. */
export class Turns {
  readonly #engine: SessionParts;
  /** Whether background work outlives the turn that started it. */
  readonly keepBackgroundTasksAlive = resolveKeepBackgroundTasksAlive();

  constructor(engine: SessionParts) {
    this.#engine = engine;
  }

  start(session: ManagedSession, send: QueuedSend): Turn {
    const turn: Turn = {
      send,
      startedAt: Date.now(),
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
    session.isTurnRunning = true;
    session.processingGeneration++;
    this.#engine.events.startTurn(session.id);
    this.setProcessing(session, true);
    if (!session.connectionLocked) {
      session.connectionLocked = true;
      this.#engine.history.persist(session);
    }
    this.#engine.signals.raise('turnStarted', session, send);
    return turn;
  }

  setProcessing(session: ManagedSession, isProcessing: boolean): void {
    if (session.isProcessing === isProcessing) return;
    session.isProcessing = isProcessing;
    if (isProcessing) sessionRuntimeHooks().onSessionStarted();
    else sessionRuntimeHooks().onSessionStopped();
  }

  async run(session: ManagedSession, turn: Turn): Promise<void> {
    let failure: unknown;
    try {
      await this.#awaitPrevious(session, turn);
      turn.stream = this.#stream(session, turn);
      await Promise.race([turn.stream, turn.over.promise]);
    } catch (error) {
      failure = error;
      if (await endsWithProcess()) session.stopRequested = true;
    }
    // A turn that is run again or was given up ends elsewhere.
    if (turn.ended) return turn.over.promise;
    // A turn that handed over and was followed by another must not end that one.
    if (session.turn !== turn) return;
    if (failure !== undefined) this.#reportFailure(session, turn, failure);
    this.onProcessingStopped(session.id, session.stopRequested ? 'interrupted' : turn.failed ? 'error' : 'complete');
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

  /** Nothing when the turn was stopped before its agent was ready. */
  async #ask(session: ManagedSession, turn: Turn): Promise<AsyncIterable<AgentEvent> | undefined> {
    const isStopped = () => turn.ended || session.stopRequested;
    if (!session.agent) await this.#engine.agents.starts.next();
    if (isStopped()) return undefined;
    if (!turn.send.options?.hidden) this.#engine.agents.replaceRemovedConnection(session, turn);
    this.#engine.properties.followDefault(session);
    const agent = await this.#engine.agents.getOrCreate(session);
    if (!session.llmConnection) this.#useDefaultConnection(session, turn);
    const { message, attachments, storedAttachments, options } = turn.send;
    await this.#engine.sources.prepareTurn(session, message);
    for (const name of this.#engine.sources.takeFailed(session)) {
      this.#warn(session, answeredWithout(name));
    }
    this.#tellHeldBack(session);
    const files = attachments ?? (await readStoredAttachments(session, storedAttachments));
    const isBare = isCommand(message);
    const unanswered = isBare ? {} : await unansweredBefore(session, turn.send, agent);
    if (isStopped()) return undefined;
    if (session.toolCallbacks) mergeSessionScopedToolCallbacks(session.id, session.toolCallbacks);
    const usable = this.#engine.agents.usableAttachments(session, files);
    const notes = [
      noteMissingFolder(session, (message) => this.#warn(session, message)),
      briefedAnew(session),
      unanswered.note,
      options?.context ?? this.#engine.requests.planAnsweredBy(session, turn.send),
    ];
    // Behind any other text a command is mere words.
    const context = isBare ? [options?.context] : notes;
    return agent.chat(message, usable, {
      isHidden: options?.hidden,
      isFromUser: options?.isFromUser,
      skillSlugs: options?.skillSlugs,
      isHeld: unanswered.isHeld,
      context: context.filter(Boolean).join('\n\n') || undefined,
    });
  }

  #useDefaultConnection(session: ManagedSession, turn: Turn): void {
    const { connection } = resolveContext(session);
    if (!connection) return;
    turn.defaultConnection = connection.slug;
    const { missingConnection } = session;
    if (!missingConnection) return;
    session.missingConnection = undefined;
    this.#warn(session, say('engine.connectionReplaced', { connection: missingConnection, name: connection.name }));
  }

  #tellHeldBack(session: ManagedSession): void {
    const { heldBackBy } = session;
    if (!heldBackBy) return;
    session.heldBackBy = undefined;
    this.#warn(session, say('engine.automation.heldBack', { names: heldBackBy.variables.join(', ') }));
  }

  #warn(session: ManagedSession, message: EngineText): void {
    const notice = { type: 'info', ...tell({ message }), level: 'warning' } as const;
    applyAgentEvent(session, notice, createAgentEventHost(this.#engine, session));
  }

  async #stream(session: ManagedSession, turn: Turn): Promise<void> {
    const events = turn.isUnprompted ? session.agent?.followUnpromptedTurn?.() : await this.#ask(session, turn);
    const host = createAgentEventHost(this.#engine, session);
    for await (const event of events ?? []) {
      const isFailure = event.type === 'error' || event.type === 'typed_error';
      const isCutOff = endsTurn(event) && (await endsWithProcess());
      if (isCutOff && isFailure) session.stopRequested = true;
      if (turn.ended) return;
      if ((turn.handedOff || session.stopRequested) && comesTooLate(event)) continue;
      turn.hasOutput = true;
      if (isFailure) turn.failed = true;
      if (endsTurn(event)) {
        await this.#engine.history.tellWhenSaved(session, () => {
          applyAgentEvent(session, event, host);
          // An agent that is told to end together with this process ends its half answer like a whole one.
          if (!turn.ended && !isCutOff) session.isTurnRunning = undefined;
        });
        continue;
      }
      applyAgentEvent(session, event, host);
      if (event.type === 'tool_start') this.#engine.browser.toolStarted(session, event.toolName, event.input);
      // After what looked like its end, the agent may have read a message that came late.
      if (event.type === 'text_delta' || event.type === 'tool_start') session.isTurnRunning = true;
      if (event.type === 'text_delta') this.#engine.history.persistNowAndThen(session);
      else if (changesHistory(event)) this.#engine.history.persist(session);
    }
  }

  #reportFailure(session: ManagedSession, turn: Turn, failure: unknown): void {
    turn.failed = true;
    sessionLogger().error(`Turn of session ${session.id} failed:`, failure);
    if (session.stopRequested) return;
    applyAgentEvent(session, failureEvent(failure, turn), createAgentEventHost(this.#engine, session));
  }

  /** The one end of every turn. */
  onProcessingStopped(sessionId: string, reason: SessionStopReason): void {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return;
    const { history, background, requests, readState, signals } = this.#engine;
    sessionLogger().info(`Processing stopped for session ${sessionId}: ${reason}`);
    const { turn } = session;
    settleSteering(this.#engine, session);
    if (turn) turn.ended = true;
    requests.settleNeedsUser(session);
    this.closeRecords(session, reason);
    // After a quit, the next start goes on with it.
    if (turn?.send.message === '/compact' && !session.isTurnRunning) requests.dropUncompactedPlan(session);
    this.setProcessing(session, false);
    session.stopRequested = false;
    if (!this.keepBackgroundTasksAlive) background.markOrphaned(session, 'turn ended');

    const final = lastFinalReply(session.messages);
    const isNewReply = final !== undefined && final.id !== session.turnStartFinalMessageId;
    session.turnStartFinalMessageId = undefined;
    // A failure that nobody saw would otherwise look like a chat that is done and read.
    if (reason === 'error' || (reason === 'complete' && isNewReply)) readState.ended(session);
    if (isNewReply && turn?.defaultConnection) this.#engine.properties.keepConnection(session, turn.defaultConnection);
    if (reason === 'complete' && session.systemPromptPreset === 'mini' && session.sessionStatus !== 'done') {
      sessionLogger().info(`Auto-completing mini agent session ${sessionId}`);
      this.#engine.properties
        .set(session, 'sessionStatus', 'done')
        .catch((error: unknown) => sessionLogger().error('Auto-completion was not saved:', error));
    }
    queueAutoRetry(session, reason);
    this.#engine.browser.release(session, { keepLock: session.messageQueue.length > 0 });

    const end = endOfTurns(session, reason, final, isNewReply);
    session.endSoFar = end;
    if (session.messageQueue.length > 0) signals.raise('turnOver', session);
    else this.#announceEnd(session, reason, end);
    history.persistAtOnce(session);
    if (session.agent) this.#engine.agents.noteUse(session);
    if (!turn) return;
    turn.over.resolve();
    setImmediate(() => signals.raise('agentFree', session));
    // The message's files may be large, and the session may rest for days.
    turn.send = { message: turn.send.message, messageId: turn.send.messageId };
  }

  #announceEnd(session: ManagedSession, reason: SessionStopReason, { run, ...end }: TurnEnd): void {
    const { id: sessionId, workspace, tokenUsage, hasUnread, isDeleted } = session;
    session.endSoFar = undefined;
    const backgroundTasksAlive = this.keepBackgroundTasksAlive;
    const fields = { tokenUsage, hasUnread, backgroundTasksAlive, ...(isDeleted && { isDeleted }) };
    this.#engine.events.emit(session, 'complete', fields);
    this.#engine.permissions.repeatOpen(session);
    // A run that waits for this turn goes on after the next start.
    if (reason === 'interrupted' && isToldToEnd()) return;
    this.#engine.completion.emit({
      sessionId,
      workspaceId: workspace.id,
      ...end,
      tokenUsage: tokenUsage && completionUsage(tokenUsage, run),
    });
  }

  closeRecords(session: ManagedSession, reason: SessionStopReason): void {
    completeStreaming(session, createAgentEventHost(this.#engine, session));
    const outcome = reason === 'complete' || reason === 'error' ? reason : 'interrupted';
    settleOpenTools(session.messages, outcome);
    session.currentStatus = undefined;
    // A stop says so itself. After a quit the mark stays, and the next start tells what was cut off.
    if (outcome !== 'interrupted') session.isTurnRunning = undefined;
    // As the windows do; what the agent was about to do will not happen.
    session.messages = session.messages.filter(({ role }) => role !== 'status');
  }
}
