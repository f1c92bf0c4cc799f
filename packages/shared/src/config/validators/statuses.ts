/*
 * Checks a workspace's status file, from disk or as text; a missing file is only a warning. After
 * the schema, three checks read the parsed config in turn: the IDs, the fixed flags and the
 * categories. They share one `Findings` and don't depend on each other, so one bad file can
 * collect findings from all three.
 */
import type { z } from 'zod';
import { REQUIRED_FIXED_STATUS_IDS } from '../../statuses/defaults.ts';
import { STATUS_CONFIG_FILE } from '../../statuses/store.ts';
import { placeOf } from '../../workspaces/places.ts';
import { WorkspaceStatusConfigSchema } from '../schemas/statuses.ts';
import type { ValidationResult } from '../validation-result.ts';
import { type Findings, oneWarning } from '../checks/findings.ts';
import { checkFile, checkJsonText } from '../checks/json-file.ts';

type StatusFile = z.infer<typeof WorkspaceStatusConfigSchema>;

export function validateStatuses(workspaceRootPath: string): ValidationResult {
  return checkFile(placeOf(workspaceRootPath, STATUS_CONFIG_FILE), STATUS_CONFIG_FILE, {
    missing: () =>
      oneWarning(
        STATUS_CONFIG_FILE,
        'Status config does not exist (using defaults)',
        'Statuses will use default configuration. Edit to customize.',
      ),
    content: validateStatusesContent,
  });
}

export function validateStatusesContent(text: string): ValidationResult {
  return checkJsonText(text, STATUS_CONFIG_FILE, WorkspaceStatusConfigSchema, (config, findings) => {
    checkIds(config, findings);
    checkFixedFlags(config, findings);
    checkCategories(config, findings);
  });
}

function checkIds({ statuses, defaultStatusId }: StatusFile, findings: Findings): void {
  const ids = new Set(statuses.map(({ id }) => id));
  for (const id of REQUIRED_FIXED_STATUS_IDS) {
    if (ids.has(id)) continue;
    const suggestion = `Add the '${id}' status - it's required for the system to function`;
    findings.error('statuses', `Required fixed status '${id}' is missing`, suggestion);
  }
  // `ids` has already merged the duplicates, so finding them takes a second set that grows along
  // the list.
  const seen = new Set<string>();
  for (const { id } of statuses) {
    if (seen.has(id)) {
      findings.error(`statuses[id=${id}]`, `Duplicate status ID '${id}'`, 'Each status must have a unique ID');
    }
    seen.add(id);
  }
  if (!ids.has(defaultStatusId)) {
    findings.error(
      'defaultStatusId',
      `Default status '${defaultStatusId}' does not exist in statuses array`,
      'Set defaultStatusId to an existing status ID (typically "todo")',
    );
  }
}

function checkFixedFlags({ statuses }: StatusFile, findings: Findings): void {
  for (const { id, isFixed } of statuses) {
    // Other IDs may have any flag. A required ID that occurs twice without the flag is warned
    // about twice. The cast lets `includes` take any string.
    if (isFixed === true || !(REQUIRED_FIXED_STATUS_IDS as readonly string[]).includes(id)) continue;
    findings.warn(
      `statuses[id=${id}].isFixed`,
      `Status '${id}' should have isFixed: true`,
      'This is a required system status and should be marked as fixed',
    );
  }
}

function checkCategories({ statuses }: StatusFile, findings: Findings): void {
  // One status of a category is enough, wherever it stands in the list. Lacking an open one makes
  // the file invalid, lacking a closed one doesn't.
  const categories = new Set(statuses.map(({ category }) => category));
  if (!categories.has('open')) {
    findings.error('statuses', 'No status with category "open" - sessions will not appear in inbox');
  }
  if (!categories.has('closed')) {
    findings.warn('statuses', 'No status with category "closed" - sessions cannot be archived');
  }
}
