/*
 * Checks theme JSON against the schema for presets or for overrides, with no further checks;
 * `file` is the name handed on for the findings.
 */
import { PresetThemeSchema, ThemeOverrideSchema } from '../schemas/theme.ts';
import type { ValidationResult } from '../validation-result.ts';
import { checkJsonText } from '../checks/json-file.ts';

export function validateThemeContent(text: string, file = 'theme.json'): ValidationResult {
  return checkJsonText(text, file, PresetThemeSchema);
}

export function validateThemeOverrideContent(text: string, file = 'theme.json'): ValidationResult {
  return checkJsonText(text, file, ThemeOverrideSchema);
}
