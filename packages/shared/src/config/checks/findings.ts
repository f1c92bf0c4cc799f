/*
 * Gathers errors and warnings about checked files into a ValidationResult. A validator creates a
 * Findings for its file, reports into it and asks for the result at the end; the functions below
 * wrap these steps for a single finding or for merging results, and bring Zod's issues into the
 * same form. Only errors make a result invalid; warnings don't.
 */
import type { z } from 'zod';
import { type EngineText, tell } from '../../i18n/say.ts';
import type { ValidationIssue, ValidationResult } from '../validation-result.ts';

/** Only agents read the bare texts. */
type Message = EngineText | string;

/** Collects what a validator finds in one file, in the order in which it looks. */
export class Findings {
  readonly #file: string;
  readonly #errors: ValidationIssue[] = [];
  readonly #warnings: ValidationIssue[] = [];

  constructor(file: string) {
    this.#file = file;
  }

  /**
   * The last parameter lets a single finding name a file other than the collector's own.
   */
  error(path: string, message: Message, suggestion?: string, file = this.#file): void {
    this.#errors.push({ file, path, ...tell({ message }), severity: 'error', ...(suggestion && { suggestion }) });
  }

  warn(path: string, message: Message, suggestion?: string, file = this.#file): void {
    this.#warnings.push({ file, path, ...tell({ message }), severity: 'warning', ...(suggestion && { suggestion }) });
  }

  add({ errors, warnings }: ValidationResult): void {
    this.#errors.push(...errors);
    this.#warnings.push(...warnings);
  }

  result(): ValidationResult {
    // Hands out copies of the lists, so that later findings don't alter a result already given.
    return { valid: this.#errors.length === 0, errors: [...this.#errors], warnings: [...this.#warnings] };
  }
}

export function oneError(file: string, message: Message, suggestion?: string): ValidationResult {
  const findings = new Findings(file);
  findings.error('', message, suggestion);
  return findings.result();
}

export function oneWarning(file: string, message: Message, suggestion?: string): ValidationResult {
  const findings = new Findings(file);
  findings.warn('', message, suggestion);
  return findings.result();
}

export function mergeResults(results: readonly ValidationResult[]): ValidationResult {
  // The empty file name reaches no issue, since add keeps the file that each one already carries.
  const findings = new Findings('');
  for (const result of results) findings.add(result);
  return findings.result();
}

export function schemaErrorToIssues(error: z.ZodError, file: string): ValidationIssue[] {
  // The path ['labels', 0, 'color'] becomes "labels.0.color"; a problem with the whole value has
  // an empty path and reads "root".
  return error.issues.map(({ path, message }) => ({
    file,
    path: path.map(String).join('.') || 'root',
    message,
    severity: 'error',
  }));
}
