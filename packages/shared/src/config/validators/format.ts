/*
 * Turns a validation result into Markdown, errors before warnings, with a bullet for each issue
 * and its suggestion indented below.
 */
import type { ValidationIssue, ValidationResult } from '../validation-result.ts';

/** The findings as Markdown, for an agent that has to mend them. */
export function formatValidationResult({ valid, errors, warnings }: ValidationResult): string {
  if (valid && warnings.length === 0) return 'All configuration files are valid.';
  const lines = [valid ? 'Configuration is valid with warnings:' : 'Configuration has errors:', ''];
  // The empty string at the end sets this block off from the warnings; with errors alone the text
  // ends in a newline.
  if (errors.length > 0) lines.push('**Errors:**', ...errors.flatMap(formatIssue), '');
  if (warnings.length > 0) lines.push('**Warnings:**', ...warnings.flatMap(formatIssue));
  return lines.join('\n');
}

function formatIssue({ file, path, message, suggestion }: ValidationIssue): string[] {
  const line = `- \`${file}\` at \`${path}\`: ${message}`;
  return suggestion ? [line, `  → ${suggestion}`] : [line];
}
