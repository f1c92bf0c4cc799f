import type { Message, StoredAttachment } from '@velto/core/index';
import { afterTurnEnd } from '@velto/core/message-rules';
import type { AbortReason } from '@velto/shared/agent/backend/types';
import type { SessionStopReason } from '@velto/shared/protocol/sessions';
import { isHandoffTool } from '@velto/shared/sessions/handoff-tools';
import { hangUpShellJobs } from '../background/shell-jobs.ts';
import { addToDraft } from '../records/add-to-draft.ts';
import { interruptedNotice } from '../records/message-records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession, Turn } from '../types.ts';
import type { SessionTurns } from './session-turns.ts';
import { STOP_PATIENCE_MS } from './turns.ts';
import { dropQueue, settleSteering } from './waiting-messages.ts';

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

/** Ends a turn before its agent is done. */
export async function cancelProcessing(
  engine: SessionTurns,
  sessionId: string,
  silent = false,
  { userStop = !silent, isFromChat = false, seenMessageId }: StopOptions = {},
): Promise<void> {
  const session = engine.sessions.get(sessionId);
  if (!session) return;
  const { background, completion, events, history, requests } = engine;
  // A message may be waiting for it.
  const reading = history.readAhead(session);
  if (reading) await reading;
  if (comesTooLate(session, seenMessageId)) return;
  if (!session.isProcessing) {
    if (!userStop) return;
    background.stopAll(session, 'user stop (session idle)');
    // An open question has ended the turn, and would take whatever is written later for its answer.
    if (!requests.getOpenQuestion(session)) return;
    requests.cancelOpenQuestions(session);
    // A run passed over the end of the turn that asked, and waits for the next.
    completion.emit({ sessionId, workspaceId: session.workspace.id, reason: 'interrupted' });
    return;
  }
  sessionLogger().info('Cancelling processing for session:', sessionId);
  // What the agent has not read yet goes back to the user with the messages that wait.
  settleSteering(engine, session);
  // Before that: the reply that is arriving may have its place after a message that waits.
  engine.turns.closeRecords(session, 'interrupted');
  const waiting = takeWaiting(engine, session);
  const isFirstStop = !session.stopRequested;
  session.stopRequested = true;
  session.isTurnRunning = undefined;
  if (isFirstStop) {
    session.agent?.forceAbort('user_stop');
    // What earlier answers left running is still wanted.
    if (userStop) void hangUpShellJobs(sessionId, session.turn?.startedAt);
    if (session.turn) forceEnd(engine, session, session.turn, 'timeout');
  }
  session.sourcePool?.cancelCalls();
  const message = silent || !isFirstStop ? undefined : interruptedNotice();
  if (message) session.messages.push(message);
  if (waiting) return giveBack(engine, session, waiting, message, isFromChat);
  events.emit(session, 'interrupted', { message });
  history.persist(session);
}

/** For a session that goes on although its turn was ended for good: as after a stop, nothing that waits is sent. */
export async function settleCutOff(engine: SessionTurns, session: ManagedSession): Promise<void> {
  const waiting = takeWaiting(engine, session);
  const message = session.isTurnRunning ? interruptedNotice() : undefined;
  session.isTurnRunning = undefined;
  if (message) session.messages.push(message);
  if (waiting) return giveBack(engine, session, waiting, message, true);
  if (message) engine.events.emit(session, 'interrupted', { message });
  engine.history.persist(session);
}

function takeWaiting(engine: SessionTurns, session: ManagedSession): TakenBack | undefined {
  if (!session.messageQueue.length) return undefined;
  const files = session.messages.flatMap(({ isQueued, attachments }) => (isQueued && attachments) || []);
  return { texts: dropQueue(engine, session), files };
}

async function giveBack(
  engine: SessionTurns,
  session: ManagedSession,
  { texts: queuedMessages, files }: TakenBack,
  message: Message | undefined,
  isForDraft: boolean,
): Promise<void> {
  const { events, history } = engine;
  // Not before the rest: what ends the turn must not be told first.
  const inDraft = isForDraft && addToDraft(engine, session.id, queuedMessages, files);
  const tell = () =>
    events.emit(session, 'interrupted', { message, queuedMessages, ...(inDraft && { areInDraft: true }) });
  // After a crash, what was taken back would be sent all the same.
  await Promise.all([inDraft, history.tellWhenSaved(session, tell)]);
}

function forceEnd(engine: SessionTurns, session: ManagedSession, turn: Turn, reason: SessionStopReason): void {
  const timer = setTimeout(() => {
    if (turn.ended || session.turn !== turn) return;
    sessionLogger().warn('Generator did not complete after stop request, forcing cleanup');
    // The agent's next turn would run beside the one that does not end.
    void engine.agents.dispose(session, 'forced stop');
    engine.turns.onProcessingStopped(session.id, reason);
  }, STOP_PATIENCE_MS);
  void turn.over.promise.then(() => clearTimeout(timer));
}

/** Calls that ran beside the one that asks the user end with the turn, and would else look as if they were done. */
function tellCutOff(engine: SessionTurns, session: ManagedSession): void {
  // Of several questions in one message only the first is asked.
  const asking = session.messages.find((call) => isHandoffTool(call.toolName) && afterTurnEnd(call, 'interrupted'));
  for (const call of session.messages) {
    if (call.isBackground || call === asking) continue;
    const changes = afterTurnEnd(call, 'interrupted');
    if (!changes) continue;
    Object.assign(call, changes);
    const { toolUseId = '', toolName = '', toolResult: result = '', turnId, parentToolUseId, timestamp } = call;
    const fields = { toolUseId, toolName, result, isError: true, turnId, parentToolUseId, timestamp };
    engine.events.emit(session, 'tool_result', fields);
  }
}

/** Ends the turn on the agent's behalf: a plan, a question or a sign-in waits for the user. */
export function handOff(engine: SessionTurns, session: ManagedSession, reason: AbortReason): void {
  const { turn, agent } = session;
  if (!session.isProcessing || !turn || !agent) return;
  settleSteering(engine, session);
  turn.handedOff = true;
  agent.interruptForHandoff?.(reason);
  engine.browser.release(session);
  tellCutOff(engine, session);
  engine.turns.closeRecords(session, 'complete');
  engine.turns.setProcessing(session, false);
  const backgroundTasksAlive = engine.turns.keepBackgroundTasksAlive;
  const { tokenUsage } = session;
  engine.events.emit(session, 'complete', { tokenUsage, backgroundTasksAlive, isHandedOff: true });
  // What the user sends now may wait for the end of this turn.
  forceEnd(engine, session, turn, 'complete');
}
