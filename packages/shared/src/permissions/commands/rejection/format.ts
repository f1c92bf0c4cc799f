/*
 * Turns the reason for a refused command into the text that tells the agent what was wrong and
 * what to do instead. Each kind of reason has its own wording, and most end with a hint on
 * switching the mode. The longest text, for a command that no allowed pattern covers, is put
 * together from lists of lines by the helpers below. A helper with nothing to tell gives an empty
 * list, so its part leaves no gap when the lines are joined.
 */
import type { MergedPermissionsConfig } from '../../rules/permissions-merge.ts';
import type { BashRejectionReason, MismatchAnalysis, PatternNote } from './types.ts';

type NoSafePattern = Extract<BashRejectionReason, { type: 'no_safe_pattern' }>;

/** The parser's known fault with some texts in double quotes. */
export const isKnownBashParserTokenizerBug = (error: string): boolean => error.toLowerCase().includes('doublequoting');

/**
 * The empty first item becomes a blank line between the error and the advice.
 */
const TOKENIZER_ADVICE = [
  '',
  'This looks like a known tokenizer bug of the shell-command parser, not necessarily unsafe intent.',
  'Try using single quotes for regex/text arguments instead of double quotes.',
  'Problematic patterns often involve `$` (and sometimes `)`) inside double-quoted strings.',
  'Example: `rg -n "a|b|$|c" ...` → `rg -n \'a|b|$|c\' ...`',
];

/** The text that the agent gets in place of the command's output. */
export function formatBashRejectionMessage(reason: BashRejectionReason, config: MergedPermissionsConfig): string {
  const modeHint = `Switch to Ask or Allow All mode (${config.shortcutHint}) to run it.`;
  // There is no default case: with strict type checks, a new kind of reason that isn't handled
  // here fails to compile, as the function must return a string.
  switch (reason.type) {
    case 'control_char':
      return `Bash command blocked: contains "${reason.char}" character. ${reason.explanation}. ${modeHint}`;
    case 'dangerous_operator':
      return `Bash command blocked: contains "${reason.operator}" operator. This ${reason.explanation}. Run commands separately or switch to Ask mode.`;
    case 'dangerous_substitution':
      return `Bash command blocked: contains ${reason.pattern} syntax. ${reason.explanation}. ${modeHint}`;
    case 'parse_error':
      return [
        `Bash command blocked: could not parse command safely (${reason.error}).`,
        ...(isKnownBashParserTokenizerBug(reason.error) ? TOKENIZER_ADVICE : []),
        '',
        modeHint,
      ].join('\n');
    // The analysis of the closest pattern takes the place of the general pattern list; the two are
    // never shown together. The guidance is a single item that brings its own line breaks.
    case 'no_safe_pattern':
      return [
        `Bash command \`${reason.command}\` is not in the read-only allowlist.`,
        ...hintLines(reason),
        ...(reason.mismatchAnalysis ? mismatchLines(reason.mismatchAnalysis) : patternLines(reason.relevantPatterns)),
        formatPermissionGuidance(config),
        '',
        modeHint,
      ].join('\n');
  }
}

function hintLines({ commandHint: hint }: NoSafePattern): string[] {
  if (!hint) return [];
  // Only the reason is sure to be there. The list defaults to empty, so its heading is left out
  // along with its items.
  const { reason, context, tryInstead = [], example } = hint;
  return [
    '',
    `Why: ${reason}`,
    ...(context ? [`Context: ${context}`] : []),
    ...(tryInstead.length > 0 ? ['Try instead:', ...tryInstead.map((item) => `  • ${item}`)] : []),
    ...(example ? [`Example: \`${example}\``] : []),
  ];
}

function mismatchLines(mismatch: MismatchAnalysis): string[] {
  // The position is also the length of the matched part, counted from 0: after a match of "git "
  // it is 4, and the failed token is looked for from there on. An empty prefix or token drops its
  // line.
  const { matchedPrefix, failedAtPosition, failedToken, suggestion, bestMatchPattern } = mismatch;
  const { comment } = bestMatchPattern;
  return [
    '',
    ...(matchedPrefix ? [`Matched: \`${matchedPrefix}\` (${failedAtPosition} chars)`] : []),
    ...(failedToken ? [`Failed at: \`${failedToken}\` (position ${failedAtPosition})`] : []),
    ...(suggestion ? ['', suggestion] : []),
    ...(comment ? ['', `Closest allowlist hint (heuristic): ${comment}`] : []),
  ];
}

/**
 * A source of up to 80 characters is shown whole. A longer one is cut to 77 plus three dots, so it
 * takes up 80 as well.
 */
function patternLines(patterns: readonly PatternNote[]): string[] {
  if (patterns.length === 0) return [];
  return [
    '',
    'Heuristic relevant pattern(s):',
    ...patterns.flatMap(({ source, comment }) => [
      `  Pattern: \`${source.length > 80 ? `${source.slice(0, 77)}...` : source}\``,
      ...(comment ? [`  → ${comment}`] : []),
    ]),
    '',
    'The command must match an allowlist pattern exactly from the start.',
  ];
}

export function formatPermissionGuidance({ permissionPaths }: MergedPermissionsConfig): string {
  // Without known paths there is nothing to point to, and the caller's message just gets one more
  // blank line.
  if (!permissionPaths) return '';
  const { workspacePath, appDefaultPath, docsPath } = permissionPaths;
  return [
    '',
    'To see what commands are allowed in Explore mode, read:',
    `  • ${workspacePath}`,
    `  • ${appDefaultPath}`,
    '',
    'To understand the permission system and how to customize:',
    `  • ${docsPath}`,
  ].join('\n');
}
