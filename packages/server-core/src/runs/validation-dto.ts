/*
 * Turns validation results into what is sent to clients, without the file that each issue names.
 */
import type { ValidationIssue, ValidationResult } from '@velto/shared/config/validation-result';
import type { TaskValidationResultDto, ValidationDto } from '@velto/shared/protocol/tasks';
import type { TaskValidation } from '@velto/shared/tasks/validation';

/**
 * Copies the remaining fields, so the issue in the original result keeps its file.
 */
const withoutFile = ({ file: _file, ...issue }: ValidationIssue) => issue;

export const toValidationDto = ({ valid, errors, warnings }: ValidationResult): ValidationDto => ({
  valid,
  errors: errors.map(withoutFile),
  warnings: warnings.map(withoutFile),
});

export const notFound = (message: string): ValidationDto => ({
  valid: false,
  errors: [{ path: 'root', message, severity: 'error' }],
  warnings: [],
});

export function toTaskValidationDto(result: TaskValidation): TaskValidationResultDto {
  // Without a spec there is nothing to count, and estimate stays undefined. Three nodes of which
  // two are of kind session give 3 and 2; a node that names no kind counts only in the first.
  const nodes = result.spec?.nodes;
  const estimate = nodes && {
    nodeCount: nodes.length,
    sessionNodeCount: nodes.filter(({ kind }) => kind === 'session').length,
  };
  return { ...toValidationDto(result), estimate };
}
