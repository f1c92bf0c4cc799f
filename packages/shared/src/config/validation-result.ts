export interface ValidationIssue {
  /** Display name: relative to the workspace, or to the configuration directory. */
  file: string;
  /** Place inside the file; empty when the finding is about the whole file. */
  path: string;
  message: string;
  severity: 'error' | 'warning';
  suggestion?: string;
}

/** `valid` holds exactly when `errors` is empty. */
export interface ValidationResult {
  valid: boolean;
  errors: ValidationIssue[];
  warnings: ValidationIssue[];
}
