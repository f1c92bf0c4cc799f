/*
 * Gathers advice for a command that no read-only pattern allowed: patterns that mention its first
 * word, a hint written for it, and an analysis of how far it follows a pattern. noSafePattern
 * makes the reason first and fills it step by step inside withinTime, so whatever was stored
 * before a cut-off or an error is still returned.
 */
import type { CompiledBlockedCommandHint, MergedPermissionsConfig } from '../../rules/permissions-merge.ts';
import { commandBaseName } from '../bash/index.ts';
import type { CompiledBashPattern } from '../types.ts';
import { ADVICE_TIME_MS, withinTime } from '../within-time.ts';
import { analyzePatternMismatch, noteOf, preparePartials } from './mismatch.ts';
import type { BashRejectionReason, PatternNote } from './types.ts';

const firstWord = (command: string) => command.trim().split(/\s/, 1)[0] ?? '';

/** The patterns that speak of the same program. */
export function findRelevantPatterns(command: string, patterns: readonly CompiledBashPattern[]): PatternNote[] {
  const word = firstWord(command).toLowerCase();
  // Every source contains the empty string, so a blank command would otherwise get the first three
  // patterns as relevant.
  if (!word) return [];
  return patterns
    .filter(({ source }) => source.toLowerCase().includes(word))
    .slice(0, 3)
    .map(noteOf);
}

export function findBlockedCommandHint(
  command: string,
  { blockedCommandHints }: MergedPermissionsConfig,
): CompiledBlockedCommandHint | undefined {
  const base = commandBaseName(firstWord(command));
  // A hint without whenNotMatchingRegex applies as soon as the name fits. With `^printf %s` there,
  // `printf x` gets the hint and `printf %s` doesn't.
  return blockedCommandHints.find((hint) => hint.command === base && !hint.whenNotMatchingRegex?.test(command));
}

type NoSafePattern = Extract<BashRejectionReason, { type: 'no_safe_pattern' }>;

export function noSafePattern(command: string, config: MergedPermissionsConfig): BashRejectionReason {
  const patterns = config.readOnlyBashPatterns;
  const reason: NoSafePattern = { type: 'no_safe_pattern', command, relevantPatterns: [] };
  preparePartials(patterns);
  try {
    withinTime(ADVICE_TIME_MS, () => {
      // withinTime may run this work again from its start, so each step sets its field anew
      // instead of adding to it.
      reason.relevantPatterns = findRelevantPatterns(command, patterns);
      const commandHint = findBlockedCommandHint(command, config);
      if (commandHint) reason.commandHint = commandHint;
      const mismatchAnalysis = analyzePatternMismatch(command, patterns);
      if (mismatchAnalysis) reason.mismatchAnalysis = mismatchAnalysis;
    });
  } catch {
    // The refusal stands with the advice that was found in time.
  }
  return reason;
}
