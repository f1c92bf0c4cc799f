/*
 * Works out how far a refused command agrees with the allowed patterns, to give advice on what to
 * change. Each pattern is compiled once into a partial form that can tell the length of a match,
 * and the one that reaches furthest is taken as the closest. The word after that match then
 * decides whether a suggestion can be made. Nothing here allows or refuses a command.
 */
import type { CompiledBashPattern } from '../types.ts';
import { compilePartial, matchLength, type PartialPattern } from './partial-match.ts';
import type { MismatchAnalysis, PatternNote } from './types.ts';

const SUBCOMMAND_TOOLS: ReadonlySet<string> = new Set(['git', 'gh', 'docker', 'kubectl', 'npm', 'yarn', 'cargo']);
const SUBCOMMANDS = ['status', 'log', 'diff', 'show', 'branch', 'list', 'view', 'get', 'describe'];
/** Only advice: a longer line is compared no further. */
const COMPARED_LENGTH = 300;

/**
 * Null marks a pattern that has no partial form, so it isn't compiled again; undefined means not
 * tried yet. The keys are held weakly, and the entries go when the patterns do.
 */
const partials = new WeakMap<CompiledBashPattern, PartialPattern | null>();

export const noteOf = ({ source, comment }: CompiledBashPattern): PatternNote => ({
  source,
  ...(comment && { comment }),
});

/** Reads the patterns ahead, since that takes the longer part and doesn't hang on the command. */
export function preparePartials(patterns: readonly CompiledBashPattern[]): void {
  for (const pattern of patterns) partialOf(pattern);
}

function partialOf(pattern: CompiledBashPattern): PartialPattern | null {
  const known = partials.get(pattern);
  if (known !== undefined) return known;
  const partial = compilePartial(pattern.source) ?? null;
  partials.set(pattern, partial);
  return partial;
}

export function analyzePatternMismatch(
  command: string,
  patterns: readonly CompiledBashPattern[],
): MismatchAnalysis | undefined {
  const text = command.trim();
  const compared = text.slice(0, COMPARED_LENGTH);
  let [best, length] = [undefined as CompiledBashPattern | undefined, 0];
  for (const pattern of patterns) {
    const partial = partialOf(pattern);
    const matched = partial ? matchLength(partial, compared) : 0;
    // Only a longer match replaces the best, so among equals the earliest pattern stays. A match
    // of length 0 never counts, and without a better one there is no analysis.
    if (matched > length) [best, length] = [pattern, matched];
  }
  if (!best) return undefined;
  // Taken from the whole text, not the shortened one, so a word at the cut isn't broken off.
  const failedToken = text.slice(length).trim().split(/\s/, 1)[0] ?? '';
  const bestMatchPattern = noteOf(best);
  const suggestion = generateMismatchSuggestion(text, failedToken, bestMatchPattern);
  return {
    matchedPrefix: text.slice(0, length),
    failedAtPosition: length,
    failedToken,
    bestMatchPattern,
    ...(suggestion && { suggestion }),
  };
}

export function generateMismatchSuggestion(
  command: string,
  failedToken: string,
  pattern: PatternNote,
): string | undefined {
  const [name = '', ...rest] = command.split(/\s+/);
  const first = name.toLowerCase();
  if (SUBCOMMAND_TOOLS.has(first) && failedToken.startsWith('-')) {
    // Takes the first word that is neither a flag nor a path: "git -C /repo status" passes over
    // "-C" and "/repo" and suggests "git status ...".
    const candidate = rest.find((word) => !word.startsWith('-') && !word.includes('/'));
    return candidate
      ? `The pattern expects \`${first} <subcommand>\` directly, but found flag \`${failedToken}\` first. Try running from within the target directory, or use: \`${first} ${candidate} ...\``
      : `The pattern expects a subcommand after \`${first}\`, but found flag \`${failedToken}\`. Run from the target directory or switch to Ask/Execute mode.`;
  }
  if (!pattern.comment || failedToken.startsWith('-')) return undefined;
  const comment = pattern.comment.toLowerCase();
  // The pattern's comment has to name the subcommand too, so that only something this pattern
  // speaks of is suggested.
  const meant = SUBCOMMANDS.find((subcommand) => comment.includes(subcommand) && isMisspelt(failedToken, subcommand));
  return meant && `Did you mean \`${first} ${meant}\` instead of \`${first} ${failedToken}\`?`;
}

function isMisspelt(token: string, subcommand: string): boolean {
  // "stauts" passes for "status": the same length and the same first two letters, but another
  // word. "st" fails, being four letters shorter.
  const lower = token.toLowerCase();
  return (
    Math.abs(token.length - subcommand.length) <= 2 &&
    lower !== subcommand &&
    lower.slice(0, 2) === subcommand.slice(0, 2)
  );
}
