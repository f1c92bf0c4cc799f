import type { CompiledBlockedCommandHint } from '../../rules/permissions-merge.ts';

export interface PatternNote {
  source: string;
  comment?: string;
}

/** How far the command follows the allowed pattern that is closest to it. */
export interface MismatchAnalysis {
  matchedPrefix: string;
  failedAtPosition: number;
  failedToken: string;
  bestMatchPattern: PatternNote;
  suggestion?: string;
}

/** Why Explore mode refuses a shell command, with what helps the agent to rephrase it. */
export type BashRejectionReason =
  | { type: 'control_char'; char: string; explanation: string }
  | { type: 'parse_error'; error: string; isUndecided?: boolean }
  | {
      type: 'dangerous_operator';
      operator: string;
      operatorType: 'redirect' | 'chain';
      explanation: string;
      /** The file that would be written, as the shell would read its name. */
      target?: string;
    }
  | { type: 'dangerous_substitution'; pattern: string; explanation: string }
  | {
      type: 'no_safe_pattern';
      command: string;
      relevantPatterns: PatternNote[];
      mismatchAnalysis?: MismatchAnalysis;
      commandHint?: CompiledBlockedCommandHint;
    };
