import type { Message, StoredAttachment } from '@velto/core/index';
import { afterTurnEnd } from '@velto/core/message-rules';
import type { AbortReason } from '@velto/shared/agent/backend/types';
import type { SessionStopReason } from '@velto/shared/protocol/sessions';
import { isHandoffTool } from '@velto/shared/sessions/handoff-tools';
import type { SessionParts } from '../agents/session-parts.ts';
import { hangUpShellJobs } from '../background/shell-jobs.ts';
import { addToDraft } from '../records/add-to-draft.ts';
import { interruptedNotice } from '../records/message-records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession, Turn } from '../types.ts';
import { STOP_PATIENCE_MS, type Turns } from './turns.ts';
import type { WaitingMessages } from './waiting-messages.ts';

type Engine = SessionParts & { waiting: WaitingMessages; turns: Turns };

export interface StopOptions {
  userStop?: boolean;
  /** No window may be there to take back what waits. */
  isFromChat?: boolean;
  /** The last message that was known to whoever stops. */
  seenMessageId?: string | null;
}

/** What waited for its turn and will get none. */
interface TakenBack {
  texts: string[];
  files: StoredAttachment[];
}

/** On a line that was frozen, a stop arrives when its answer has ended and somebody else's may have begun. */
function comesTooLate({ messages, turn }: ManagedSession, seenMessageId: StopOptions['seenMessageId']): boolean {
  const seen = messages.findIndex(({ id, isQueued }) => id === seenMessageId && !isQueued);
  return seen >= 0 && messages.findIndex(({ id }) => id === turn?.send.messageId) > seen;
}

/** Ends turns before their agents are done. */
export class Interruptions {
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  async cancelProcessing(
    sessionId: string,
    silent = false,
    { userStop = !silent, isFromChat = false, seenMessageId }: StopOptions = {},
  ): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return;
    const { background, completion, events, history, requests } = this.#engine;
    // A message may be waiting for it.
    const reading = history.readAhead(session);
    if (reading) await reading;
    if (comesTooLate(session, seenMessageId)) return;
    if (!session.isProcessing) {
      if (!userStop) return;
      background.stopAll(session, 'user stop (session idle)');
      // It has ended the turn, and would take whatever is written later for its answer.
      if (!requests.getOpenQuestion(session)) return;
      requests.cancelOpenQuestions(session);
      // A run passed over the end of the turn that asked, and waits for the next.
      completion.emit({ sessionId, workspaceId: session.workspace.id, reason: 'interrupted' });
      return;
    }
    sessionLogger().info('Cancelling processing for session:', sessionId);
    // What the agent has not read yet goes back to the user with the messages that wait.
    this.#engine.waiting.settleSteering(session);
    // Before that: the reply that is arriving may have its place after a message that waits.
    this.#engine.turns.closeRecords(session, 'interrupted');
    const waiting = this.#takeWaiting(session);
    const isFirstStop = !session.stopRequested;
    session.stopRequested = true;
    session.isTurnRunning = undefined;
    if (isFirstStop) {
      session.agent?.forceAbort('user_stop');
      // What earlier answers left running is still wanted.
      if (userStop) void hangUpShellJobs(sessionId, session.turn?.startedAt);
      if (session.turn) this.#forceEnd(session, session.turn, 'timeout');
    }
    session.sourcePool?.cancelCalls();
    const message = silent || !isFirstStop ? undefined : interruptedNotice();
    if (message) session.messages.push(message);
    if (waiting) return this.#giveBack(session, waiting, message, isFromChat);
    events.emit(session, 'interrupted', { message });
    history.persist(session);
  }

  /** For a session that goes on although its turn was ended for good: as after a stop, nothing that waits is sent. */
  async settleCutOff(session: ManagedSession): Promise<void> {
    const waiting = this.#takeWaiting(session);
    const message = session.isTurnRunning ? interruptedNotice() : undefined;
    session.isTurnRunning = undefined;
    if (message) session.messages.push(message);
    if (waiting) return this.#giveBack(session, waiting, message, true);
    if (message) this.#engine.events.emit(session, 'interrupted', { message });
    this.#engine.history.persist(session);
  }

  #takeWaiting(session: ManagedSession): TakenBack | undefined {
    if (!session.messageQueue.length) return undefined;
    const files = session.messages.flatMap(({ isQueued, attachments }) => (isQueued && attachments) || []);
    return { texts: this.#engine.waiting.dropQueue(session), files };
  }

  async #giveBack(
    session: ManagedSession,
    { texts: queuedMessages, files }: TakenBack,
    message: Message | undefined,
    isForDraft: boolean,
  ): Promise<void> {
    const { events, history } = this.#engine;
    // Not before the rest: what ends the turn must not be told first.
    const inDraft = isForDraft && addToDraft(this.#engine, session.id, queuedMessages, files);
    const tell = () =>
      events.emit(session, 'interrupted', { message, queuedMessages, ...(inDraft && { areInDraft: true }) });
    // After a crash, what was taken back would be sent all the same.
    await Promise.all([inDraft, history.tellWhenSaved(session, tell)]);
  }

  #forceEnd(session: ManagedSession, turn: Turn, reason: SessionStopReason): void {
    const timer = setTimeout(() => {
      if (turn.ended || session.turn !== turn) return;
      sessionLogger().warn('Generator did not complete after stop request, forcing cleanup');
      // Its next turn would run beside the one that does not end.
      void this.#engine.agents.dispose(session, 'forced stop');
      this.#engine.turns.onProcessingStopped(session.id, reason);
    }, STOP_PATIENCE_MS);
    void turn.over.promise.then(() => clearTimeout(timer));
  }

  /** Calls that ran beside the one that asks the user end with the turn, and would else look as if they were done. */
  #tellCutOff(session: ManagedSession): void {
    for (const call of session.messages) {
      if (call.isBackground || isHandoffTool(call.toolName)) continue;
      const changes = afterTurnEnd(call, 'interrupted');
      if (!changes) continue;
      Object.assign(call, changes);
      const { toolUseId = '', toolName = '', toolResult: result = '', turnId, parentToolUseId, timestamp } = call;
      const fields = { toolUseId, toolName, result, isError: true, turnId, parentToolUseId, timestamp };
      this.#engine.events.emit(session, 'tool_result', fields);
    }
  }

  /** Ends the turn on the agent's behalf: a plan, a question or a sign-in waits for the user. */
  handOff(session: ManagedSession, reason: AbortReason): void {
    const { turn, agent } = session;
    if (!session.isProcessing || !turn || !agent) return;
    this.#engine.waiting.settleSteering(session);
    turn.handedOff = true;
    agent.interruptForHandoff?.(reason);
    this.#engine.browser.release(session);
    this.#tellCutOff(session);
    this.#engine.turns.closeRecords(session, 'complete');
    this.#engine.turns.setProcessing(session, false);
    const backgroundTasksAlive = this.#engine.turns.keepBackgroundTasksAlive;
    const { tokenUsage } = session;
    this.#engine.events.emit(session, 'complete', { tokenUsage, backgroundTasksAlive, isHandedOff: true });
    // What the user sends now may wait for the end of this turn.
    this.#forceEnd(session, turn, 'complete');
  }
}
