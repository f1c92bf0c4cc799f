/*
 * Builds the refusal for a command with no safe pattern and adds advice to it: related patterns,
 * an analysis of the mismatch and a configured hint. The advice is optional, so a failure while it
 * is gathered leaves a plain refusal.
 */
import type { CompiledBlockedCommandHint, MergedPermissionsConfig } from '../../permissions-merge.ts';
import { commandBaseName } from '../bash/index.ts';
import type { CompiledBashPattern } from '../types.ts';
import { ADVICE_TIME_MS, withinTime } from '../within-time.ts';
import { analyzePatternMismatch, noteOf } from './mismatch.ts';
import type { BashRejectionReason, PatternNote } from './types.ts';

const firstWord = (command: string) => command.trim().split(/\s/, 1)[0] ?? '';

/** The patterns that speak of the same program. */
export function findRelevantPatterns(command: string, patterns: readonly CompiledBashPattern[]): PatternNote[] {
  const word = firstWord(command).toLowerCase();
  // Every string includes the empty one, so a blank command would otherwise match all patterns.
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
  // The first hint for the program wins, unless its regex matches the whole command; a hint
  // without a regex applies to every use of the program.
  return blockedCommandHints.find((hint) => hint.command === base && !hint.whenNotMatchingRegex?.test(command));
}

export function noSafePattern(command: string, config: MergedPermissionsConfig): BashRejectionReason {
  const patterns = config.readOnlyBashPatterns;
  // Wrapped in a function so that all of the pattern work runs inside the time limit and the try
  // below.
  const advice = () => {
    const commandHint = findBlockedCommandHint(command, config);
    const mismatchAnalysis = analyzePatternMismatch(command, patterns);
    return {
      relevantPatterns: findRelevantPatterns(command, patterns),
      ...(mismatchAnalysis && { mismatchAnalysis }),
      ...(commandHint && { commandHint }),
    };
  };
  const reason = { type: 'no_safe_pattern', command } as const;
  try {
    return { ...reason, ...withinTime(ADVICE_TIME_MS, advice) };
  } catch {
    // The refusal stands without its advice.
    return { ...reason, relevantPatterns: [] };
  }
}
