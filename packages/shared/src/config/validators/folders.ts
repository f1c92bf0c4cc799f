import { existsSync } from 'node:fs';
import { listEntityFolders } from '../../utils/disk/entity-folders.ts';
import type { ValidationResult } from '../validation-result.ts';
import { mergeResults, oneWarning } from '../checks/findings.ts';

/** Runs a validator for every source or skill of a workspace. */
export function validateEach(
  path: string,
  kind: 'Sources' | 'Skills',
  validate: (slug: string) => ValidationResult,
): ValidationResult {
  const name = kind.toLowerCase();
  if (!existsSync(path)) {
    return oneWarning(`${name}/`, `${kind} directory does not exist (no ${name} configured)`);
  }
  const slugs = listEntityFolders(path);
  return slugs.length === 0 ? oneWarning(`${name}/`, `No ${name} configured`) : mergeResults(slugs.map(validate));
}
