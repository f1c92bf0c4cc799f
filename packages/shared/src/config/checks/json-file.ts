import { existsSync, readFileSync } from 'node:fs';
import type { z } from 'zod';
import { reasonOf, say } from '../../i18n/say.ts';
import { readJsonFileSync, safeJsonParse } from '../../utils/disk/files.ts';
import type { ValidationResult } from '../validation-result.ts';
import { Findings, oneError, schemaErrorToIssues } from './findings.ts';
import { messageOf } from '../../utils/message-of.ts';

type Check<T> = (value: T, findings: Findings) => void;

/** Checks a value's form first; the checks after that may trust it, and are skipped when it is wrong. */
export function checkValue<T>(value: unknown, file: string, schema: z.ZodType<T>, check?: Check<T>): ValidationResult {
  let parsed: z.ZodSafeParseResult<T>;
  try {
    parsed = schema.safeParse(value);
  } catch (error) {
    // Thousands of labels inside each other are more than the call stack holds.
    return oneError(file, messageOf(error));
  }
  if (!parsed.success) return { valid: false, errors: schemaErrorToIssues(parsed.error, file), warnings: [] };
  const findings = new Findings(file);
  check?.(parsed.data, findings);
  return findings.result();
}

export function checkJsonText<T>(text: string, file: string, schema: z.ZodType<T>, check?: Check<T>): ValidationResult {
  let value: unknown;
  try {
    value = safeJsonParse(text);
  } catch (error) {
    return oneError(file, say('engine.check.invalidJson', { reason: reasonOf(error) }));
  }
  return checkValue(value, file, schema, check);
}

interface FileChecks {
  /** The result when there is no such file. */
  missing: () => ValidationResult;
  content: (text: string) => ValidationResult;
}

export function checkFile(path: string, file: string, { missing, content }: FileChecks): ValidationResult {
  if (!existsSync(path)) return missing();
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    return oneError(file, `Cannot read file: ${messageOf(error)}`);
  }
  return content(text);
}

/** For files whose readers don't tell an unreadable file from a malformed one. */
export function checkJsonFile(path: string, file: string, check: (value: unknown) => ValidationResult) {
  let value: unknown;
  try {
    value = readJsonFileSync(path);
  } catch (error) {
    return oneError(file, say('engine.check.invalidJson', { reason: reasonOf(error) }));
  }
  return check(value);
}
