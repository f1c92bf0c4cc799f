import { storedToMessage, type Message } from '@velto/core/index';
import type { PendingPlanExecution } from '@velto/shared/protocol/sessions';
import type { SessionFields, StoredSession } from '@velto/shared/sessions/types';
import { backgroundWorkLost, endsWithAnswer, cutOffRecord } from './message-records.ts';

/** A turn saves its session at every step, but a single step can take long. */
const LONGEST_STEP_MS = 60 * 60_000;

/** Whether another computer or process, which shares the folder, is at work in this session. */
export const runsElsewhere = (
  { turnRunsIn, lastUsedAt = 0 }: Pick<SessionFields, 'turnRunsIn' | 'lastUsedAt'>,
  workspaceId: string,
): boolean => turnRunsIn !== undefined && turnRunsIn !== workspaceId && Date.now() - lastUsedAt < LONGEST_STEP_MS;

/** What a conversation says on its next start of work that ended with its process. */
export function noticeOfCutOff({ isTurnRunning, hasRunningShells, lastUsedAt, messages }: StoredSession): Message[] {
  const last = messages.findLast(({ isQueued }) => !isQueued);
  // A message that was only appended is newer than the header, which then knows nothing of its turn.
  const wasAppended = last !== undefined && (last.timestamp ?? 0) > lastUsedAt;
  if (wasAppended ? last.type === 'user' : isTurnRunning) return [cutOffRecord()];
  const isAtWork = hasRunningShells || messages.some(({ toolStatus }) => toolStatus === 'backgrounded');
  return isAtWork && endsWithAnswer(messages.map(storedToMessage)) ? [backgroundWorkLost()] : [];
}

/**
 * An accepted plan whose compaction was cut off is carried out without it. Left to wait, it would be set off by any
 * later compaction, when the user has long gone on to something else.
 */
export function planAfterRestart(stored: StoredSession): PendingPlanExecution | undefined {
  const { pendingPlanExecution: plan, messages } = stored;
  if (!plan?.awaitingCompaction) return plan;
  const isCompaction = ({ content }: { content: string }) => content === '/compact';
  const latest = messages.findLast(
    (message) => message.type === 'user' && (!message.isQueued || isCompaction(message)),
  );
  if (!latest || !isCompaction(latest)) return undefined;
  // One that still waits for its turn gets it now.
  return latest.isQueued ? plan : { ...plan, awaitingCompaction: false };
}
