import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { ValidationResult } from '../validation-result.ts';
import { mergeResults, oneWarning } from '../checks/findings.ts';

/** Names of the folders inside a folder; one behind a link counts. Throws when an entry can't be looked at. */
export function listFolders(path: string): string[] {
  return readdirSync(path).filter((name) => statSync(join(path, name)).isDirectory());
}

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
  const slugs = listFolders(path);
  return slugs.length === 0 ? oneWarning(`${name}/`, `No ${name} configured`) : mergeResults(slugs.map(validate));
}
