import type { ValidationIssue, ValidationResult } from '@velto/shared/config/validation-result';
import type { ValidationDto } from '@velto/shared/protocol/tasks';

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
