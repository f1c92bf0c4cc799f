export type { ValidationIssue, ValidationResult } from '@velto/session-tools-core/types';
