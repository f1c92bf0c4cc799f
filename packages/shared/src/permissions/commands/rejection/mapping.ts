/*
 * Translates a validator's finding into the kind of rejection that the message is built from. Two
 * tables sort the finding types into operators and substitutions, an unsafe command gets its
 * advice from the patterns, and whatever is left becomes a parse error.
 */
import type { MergedPermissionsConfig } from '../../rules/permissions-merge.ts';
import type { ValidationReason, ValidationReasonType } from '../types.ts';
import { noSafePattern } from './no-safe-pattern.ts';
import type { BashRejectionReason } from './types.ts';

type Operator = { operator?: string; operatorType: 'redirect' | 'chain' };

/**
 * The redirect entry must leave its operator out, not set it to undefined: the entry is spread
 * over the operator found, so ">>" survives for a redirect while "&" replaces the default for a
 * background job.
 */
const OPERATORS: Partial<Record<ValidationReasonType, Operator>> = {
  redirect: { operatorType: 'redirect' },
  background_execution: { operator: '&', operatorType: 'chain' },
  assignment: { operator: '=', operatorType: 'chain' },
};

const SUBSTITUTIONS: Partial<Record<ValidationReasonType, string>> = {
  command_expansion: '$()',
  process_substitution: '<() or >()',
  parameter_expansion: '${} / $VAR',
  env_assignment: 'VAR=value',
  subexpression: '$()',
  script_block: '{ }',
  invoke_expression: 'Invoke-Expression',
  dot_sourcing: '. (dot-sourcing)',
};

/** What a validator found, in the words for the agent. */
export function toRejection(reason: ValidationReason, config: MergedPermissionsConfig): BashRejectionReason {
  const { type, explanation = '', op = '>', target } = reason;
  const operator = OPERATORS[type];
  if (operator) {
    return {
      type: 'dangerous_operator',
      operator: op,
      ...operator,
      explanation,
      ...(target !== undefined && { target }),
    };
  }
  const pattern = SUBSTITUTIONS[type];
  if (pattern) return { type: 'dangerous_substitution', pattern, explanation };
  if (type === 'unsafe_command') return noSafePattern(reason.command ?? '', config);
  // A finding such as powershell_unavailable has no error text, so its explanation is used.
  const { error = explanation, isUndecided } = reason;
  return { type: 'parse_error', error, ...(isUndecided && { isUndecided }) };
}
