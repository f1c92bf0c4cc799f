/*
 * Checks permission files at three levels: the app default, the workspace and each source. The
 * functions for one level only work out the path and the name to show. They pass both to
 * `validatePermissionsFile`, which warns if the file is missing and otherwise sends its text to
 * `validatePermissionsContent`.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import {
  getAppPermissionsDir,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
} from '../../permissions/rules/permissions-paths.ts';
import { findInvalidDenials, validatePermissionsConfig } from '../../permissions/rules/permissions-patterns.ts';
import { PermissionsConfigSchema } from '../../permissions/rules/permissions-schema.ts';
import { findMisspeltLists } from '../../permissions/rules/permissions-slips.ts';
import { safeJsonParse } from '../../utils/disk/files.ts';
import { listRecords } from '../../workspaces/records.ts';
import type { ValidationResult } from '../validation-result.ts';
import { mergeResults, oneWarning } from '../checks/findings.ts';
import { checkFile, checkJsonText } from '../checks/json-file.ts';

export function validatePermissionsContent(text: string, file = 'permissions.json'): ValidationResult {
  return checkJsonText(text, file, PermissionsConfigSchema, (config, findings) => {
    for (const message of [...validatePermissionsConfig(config), ...findInvalidDenials(config)]) {
      // The place is the text before the first colon: `allowedBashPatterns[2]: Invalid regex
      // pattern: (` is reported at `allowedBashPatterns[2]`. Both helpers have to keep that form,
      // because without a colon `indexOf` gives -1 and the slice would be the message less its
      // last character.
      findings.error(message.slice(0, message.indexOf(':')), message);
    }
    // Parses the text a second time so that the names are looked at as the file has them, not as
    // the schema returned them.
    for (const name of findMisspeltLists(safeJsonParse(text) as object)) {
      findings.warn(
        name,
        `Nothing reads a list named "${name}"`,
        'Correct its name: until then the file allows nothing',
      );
    }
  });
}

export function validatePermissionsFile(path: string, file: string): ValidationResult {
  return checkFile(path, file, {
    missing: () => oneWarning(file, 'Permissions file does not exist (using defaults)'),
    content: (text) => validatePermissionsContent(text, file),
  });
}

export function validateWorkspacePermissions(workspaceRootPath: string): ValidationResult {
  return validatePermissionsFile(getWorkspacePermissionsPath(workspaceRootPath), 'permissions.json');
}

export function validateSourcePermissions(workspaceRootPath: string, sourceSlug: string): ValidationResult {
  const path = getSourcePermissionsPath(workspaceRootPath, sourceSlug);
  return validatePermissionsFile(path, `sources/${sourceSlug}/permissions.json`);
}

export function validateDefaultPermissions(): ValidationResult {
  return validatePermissionsFile(join(getAppPermissionsDir(), 'default.json'), 'permissions/default.json');
}

export function validateAllPermissions(workspaceRootPath: string): ValidationResult {
  // With two sources, four files are looked at, and the default comes first in the merged result.
  return mergeResults([
    validateDefaultPermissions(),
    validateWorkspacePermissions(workspaceRootPath),
    ...listRecords(workspaceRootPath, 'source').map((slug) => validateSourcePermissions(workspaceRootPath, slug)),
  ]);
}

export function isValidPermissionsFile(path: string): boolean {
  // `false` also stands for a file that can't be read. A missing file therefore fails here, while
  // `validatePermissionsFile` merely warns about it.
  return attempt(() => validatePermissionsContent(readFileSync(path, 'utf8')).valid, false);
}
