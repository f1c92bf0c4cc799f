/*
 * Checks a source's config.json as a parsed value, as text or on disk. On disk, a missing folder
 * or config is an error that ends the check, while a missing guide.md only adds a warning.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';
import { FolderSourceConfigSchema } from '../schemas/source.ts';
import type { ValidationResult } from '../validation-result.ts';
import { mergeResults, oneError, oneWarning } from '../checks/findings.ts';
import { validateEach } from './folders.ts';
import { checkJsonFile, checkJsonText, checkValue } from '../checks/json-file.ts';

const CONTENT_FILE = 'config.json';

export function validateSourceConfig(config: unknown): ValidationResult {
  return checkValue(config, CONTENT_FILE, FolderSourceConfigSchema);
}

export function validateSourceConfigContent(text: string): ValidationResult {
  return checkJsonText(text, CONTENT_FILE, FolderSourceConfigSchema);
}

export function validateSource(workspaceRootPath: string, slug: string): ValidationResult {
  const folder = join(getWorkspaceSourcesPath(workspaceRootPath), slug);
  const path = join(folder, 'config.json');
  const file = `sources/${slug}/config.json`;
  if (!existsSync(folder)) return oneError(file, `Source folder '${slug}' does not exist`);
  if (!existsSync(path)) {
    return oneError(file, 'config.json not found', 'Create a config.json file in the source folder');
  }
  // Set inside the callback, so it tells a config that was parsed from one that wasn't.
  // `result.valid` can't do that, being false for a schema error as well.
  let readable = false;
  const result = checkJsonFile(path, file, (config) => {
    readable = true;
    return validateSourceConfig(config);
  });
  // A config with a wrong `type` still gets the guide warning; one that never reached the callback
  // is reported without it.
  if (!readable || existsSync(join(folder, 'guide.md'))) return result;
  const message = 'guide.md not found (recommended for usage guidelines)';
  return mergeResults([result, oneWarning(`sources/${slug}/guide.md`, message)]);
}

export const validateAllSources = (workspaceRootPath: string): ValidationResult =>
  validateEach(workspaceRootPath, 'source', validateSource);
