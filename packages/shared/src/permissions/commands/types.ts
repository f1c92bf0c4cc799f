export type { CompiledBashPattern } from '../rules/permissions-merge.ts';

export type ValidationReasonType =
  | 'parse_error'
  | 'background_execution'
  | 'command_expansion'
  | 'process_substitution'
  | 'parameter_expansion'
  | 'env_assignment'
  | 'redirect'
  | 'unsafe_command'
  | 'powershell_unavailable'
  | 'assignment'
  | 'subexpression'
  | 'script_block'
  | 'dot_sourcing'
  | 'invoke_expression';

/** Why a command line is not known to change nothing. */
export interface ValidationReason {
  type: ValidationReasonType;
  explanation?: string;
  error?: string;
  op?: string;
  /** The file that would be written, where the line names it plainly. */
  target?: string;
  /** The one simple command that was refused. */
  command?: string;
  /** Time ran out; asking again would only cost as much again. */
  isUndecided?: boolean;
}

export type CommandValidationResult = { allowed: true } | { allowed: false; reason: ValidationReason };

/** Files that a line may write although it is otherwise held to reading. */
export type WriteExemption = (path: string) => boolean;
