import type { Message, TokenUsage } from '@velto/core/index';
import { isWordlessCommand } from '@velto/core/wordless-command';
import type { TurnUsage } from '@velto/shared/agent/backend/types';
import type { CompletionTokenUsage, SessionStopReason } from '@velto/shared/protocol/sessions';
import { tell } from '@velto/shared/i18n/say';
import type { ManagedSession, RunUsage, TurnEnd } from '../types.ts';
import { lastFailure } from '../records/message-records.ts';

const emptyRunUsage = (): RunUsage => ({
  runInputTokens: 0,
  runOutputTokens: 0,
  runCacheReadTokens: 0,
  runCacheCreationTokens: 0,
  runCostUsd: 0,
});

/**
 * Adds a turn to a session's usage. Windows read `inputTokens` as the size of the context now; outputs, totals and
 * cost are sums over the session.
 */
export function addTurnUsage(before: TokenUsage, turn: TurnUsage): { usage: TokenUsage; run: RunUsage } {
  const run: RunUsage = {
    runInputTokens: turn.runInputTokens ?? turn.inputTokens,
    runOutputTokens: turn.runOutputTokens ?? turn.outputTokens,
    runCacheReadTokens: turn.runCacheReadTokens ?? turn.cacheReadTokens ?? 0,
    runCacheCreationTokens: turn.runCacheCreationTokens ?? turn.cacheCreationTokens ?? 0,
    runCostUsd: turn.costUsd ?? 0,
  };
  const usage: TokenUsage = {
    inputTokens: turn.inputTokens,
    contextTokens: turn.inputTokens,
    outputTokens: before.outputTokens + run.runOutputTokens,
    totalTokens: before.totalTokens + run.runInputTokens + run.runOutputTokens,
    costUsd: before.costUsd + run.runCostUsd,
    cacheReadTokens: (before.cacheReadTokens ?? 0) + run.runCacheReadTokens,
    cacheCreationTokens: (before.cacheCreationTokens ?? 0) + run.runCacheCreationTokens,
  };
  const contextWindow = turn.contextWindow ?? before.contextWindow;
  return { usage: contextWindow === undefined ? usage : { ...usage, contextWindow }, run };
}

/** Runs of tasks and flows budget by totals, so their `inputTokens` is one. */
export const completionUsage = (usage: TokenUsage, run: RunUsage): CompletionTokenUsage => ({
  ...usage,
  inputTokens: usage.totalTokens - usage.outputTokens,
  ...run,
});

const addRuns = (one: RunUsage, other: RunUsage): RunUsage => ({
  runInputTokens: one.runInputTokens + other.runInputTokens,
  runOutputTokens: one.runOutputTokens + other.runOutputTokens,
  runCacheReadTokens: one.runCacheReadTokens + other.runCacheReadTokens,
  runCacheCreationTokens: one.runCacheCreationTokens + other.runCacheCreationTokens,
  runCostUsd: one.runCostUsd + other.runCostUsd,
});

/**
 * How the turns since the session began to work have ended, for whoever waits for its answer. What "/model" says, or
 * that "/compact" failed, is none to the work that it had to wait for.
 */
export function endOfTurns(
  { turn, messages, endSoFar: earlier }: ManagedSession,
  reason: SessionStopReason,
  final: Message | undefined,
  isNewReply: boolean,
): TurnEnd {
  const end: TurnEnd = {
    reason,
    ...(reason === 'error' && tell({ failure: lastFailure(messages) })),
    finalMessageId: final?.id,
    finalText: final?.content,
    isNewReply,
    run: turn?.run ?? emptyRunUsage(),
  };
  if (!earlier) return end;
  const saysNothing = isWordlessCommand(turn?.send.message ?? '') || (reason === 'complete' && !isNewReply);
  return { ...(saysNothing ? earlier : end), run: addRuns(earlier.run, end.run) };
}
