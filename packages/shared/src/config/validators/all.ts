/*
 * Brings the validators of the single configuration files together behind two entry points.
 * `validateConfigFileContent` takes text that need not be on disk yet and picks a validator by the
 * detected type. `validateAll` checks what is stored and merges the results into one.
 */
import { validateAutomations, validateAutomationsContent } from '../../automations/validation.ts';
import type { ValidationResult } from '../validation-result.ts';
import { validateConfig, validatePreferences } from './app-config.ts';
import type { ConfigFileDetection, ConfigFileType } from './detection.ts';
import { mergeResults } from '../checks/findings.ts';
import { validateLabels, validateLabelsContent } from './labels.ts';
import { validateAllPermissions, validatePermissionsContent } from './permissions.ts';
import { validateAllSkills, validateSkillContent } from './skills.ts';
import { validateAllSources, validateSourceConfigContent } from './sources.ts';
import { validateStatuses, validateStatusesContent } from './statuses.ts';
import { validateToolIcons, validateToolIconsContent } from './tool-icons.ts';

type ContentValidator = (text: string, detection: ConfigFileDetection) => ValidationResult;

/**
 * The `Record` over `ConfigFileType` makes the compiler ask for a validator whenever a type is
 * added.
 */
const CONTENT_VALIDATORS: Readonly<Record<ConfigFileType, ContentValidator>> = {
  source: validateSourceConfigContent,
  // `slug` is optional in the detection, so a name has to stand in where it is absent.
  skill: (text, { slug }) => validateSkillContent(text, slug ?? 'unknown'),
  statuses: validateStatusesContent,
  labels: validateLabelsContent,
  automations: (text, { displayFile }) => validateAutomationsContent(text, displayFile),
  // Permissions exist for the workspace and for each source, so the findings need to be told which
  // file they are about.
  permissions: (text, { displayFile }) => validatePermissionsContent(text, displayFile),
  'tool-icons': validateToolIconsContent,
};

/** Checks the text that an edit would leave in a file, before it is there. */
export function validateConfigFileContent(detection: ConfigFileDetection, text: string): ValidationResult | null {
  const { type } = detection;
  // Null means that there is no validator, which differs from a result without errors. `hasOwn`
  // keeps inherited names such as "toString" from being taken for one.
  return Object.hasOwn(CONTENT_VALIDATORS, type) ? CONTENT_VALIDATORS[type](text, detection) : null;
}

/** The application's files, and those of the workspaces that are named. */
export function validateAll(sourcesRoot?: string, workspaceRoot?: string): ValidationResult {
  const results = [validateConfig(), validatePreferences(), validateToolIcons()];
  if (sourcesRoot) results.push(validateAllSources(sourcesRoot));
  if (workspaceRoot) {
    // These checks all need nothing but the workspace root, so a new one of that form only has to
    // be added to this list.
    const checks = [validateAllSkills, validateStatuses, validateLabels, validateAutomations, validateAllPermissions];
    results.push(...checks.map((check) => check(workspaceRoot)));
  }
  return mergeResults(results);
}
