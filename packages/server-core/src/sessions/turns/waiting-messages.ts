import type { SessionParts } from '../agents/session-parts.ts';
import { isFromUser } from '@velto/core/message-rules';
import { monotonic, endWaiting } from '../records/message-records.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';

/** The messages that wait for a turn, and the one that was steered into the running turn. */

export async function endWait(
  engine: SessionParts,
  session: ManagedSession,
  send: QueuedSend,
  status: 'accepted' | 'processing',
): Promise<void> {
  const message = session.messages.find(({ id }) => id === send.messageId);
  if (!message) return;
  await engine.history.tellWhenSaved(session, () => {
    // One that runs again stays ahead of what was done for it, and of what the user has written since.
    if (message.isQueued) {
      // It waited among the records of what ran before; its own answer has to follow it.
      session.messages = [...session.messages.filter((one) => one !== message), message];
      endWaiting(message);
      message.timestamp = monotonic();
    }
    // The window that sent it knows it by its own id only, and would otherwise show it twice.
    const { optimisticMessageId } = send.options ?? {};
    engine.events.emit(session, 'user_message', { message, status, optimisticMessageId });
  });
}

/** A message that was to be steered into a turn, but found no opening, gets a turn of its own. */
export function queueUndelivered(session: ManagedSession, text: string): void {
  session.messageQueue.unshift({ ...takeSteered(session), message: text });
}

/** The model has read the message that was steered into its turn; until now it was stored as waiting. */
export function markSteeringTaken(engine: SessionParts, session: ManagedSession): void {
  const send = takeSteered(session);
  if (!send) return;
  // The answer before it may have looked like the turn's end.
  session.isTurnRunning = session.isProcessing || undefined;
  void endWait(engine, session, send, 'accepted');
}

/** Before a turn or its agent ends: a steered message was either read, or goes back into the queue. */
export function settleSteering(engine: SessionParts, session: ManagedSession): void {
  const steered = session.turn?.steered;
  if (!steered) return;
  const unread = session.agent ? session.agent.takeSteering?.() : steered.message;
  if (unread) queueUndelivered(session, unread);
  else markSteeringTaken(engine, session);
}

/** The messages stay in the chat as if they had been read. */
export function passOnWaiting(engine: SessionParts, session: ManagedSession): void {
  engine.history.ensureLoaded(session);
  settleSteering(engine, session);
  for (const send of session.messageQueue.splice(0)) void endWait(engine, session, send, 'accepted');
}

/** For the user, who gets the texts back. What others have sent stays in the chat, and the next turn tells the agent. */
export function dropQueue(engine: SessionParts, session: ManagedSession): string[] {
  const [queued = [], fromOthers = []] = [true, false].map((own) =>
    session.messageQueue.filter((send) => isFromUser(send) === own),
  );
  session.messageQueue = [];
  for (const send of fromOthers) void endWait(engine, session, send, 'accepted');
  const ids = new Set(queued.map(({ messageId }) => messageId));
  if (queued.length) session.messages = session.messages.filter(({ id }) => !ids.has(id));
  const texts = queued.filter(({ options }) => !options?.hidden).map(({ message }) => message);
  if (!session.pendingPlanExecution?.awaitingCompaction || !texts.includes('/compact')) return texts;
  // Any later compaction would set the plan off. The user pressed its button, and never typed the command.
  engine.requests.dropUncompactedPlan(session);
  return texts.filter((text) => text !== '/compact');
}

function takeSteered({ turn }: ManagedSession): QueuedSend | undefined {
  const steered = turn?.steered;
  if (turn) turn.steered = undefined;
  return steered;
}
