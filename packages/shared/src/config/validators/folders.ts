/*
 * Runs one validator over each stored source or skill of a workspace and merges the results; a
 * workspace without any gets a warning, not an error.
 */
import { existsSync } from 'node:fs';
import { getRecordsPath, listRecords } from '../../workspaces/records.ts';
import { mergeResults, oneWarning } from '../checks/findings.ts';
import type { ValidationResult } from '../validation-result.ts';

/** Runs a validator for every source or skill of a workspace. */
export function validateEach(
  root: string,
  kind: 'source' | 'skill',
  validate: (root: string, slug: string) => ValidationResult,
): ValidationResult {
  const [name, title] = kind === 'source' ? ['sources', 'Sources'] : ['skills', 'Skills'];
  if (!existsSync(getRecordsPath(root, kind))) {
    return oneWarning(`${name}/`, `${title} directory does not exist (no ${name} configured)`);
  }
  const slugs = listRecords(root, kind);
  // A missing folder and an empty one get different messages, and in both cases `validate` isn't
  // called.
  if (slugs.length === 0) return oneWarning(`${name}/`, `No ${name} configured`);
  return mergeResults(slugs.map((slug) => validate(root, slug)));
}
