import { readFileSync } from 'node:fs';
import { PresetThemeSchema, ThemeOverrideSchema } from '../schemas/theme.ts';
import type { ValidationResult } from '../validation-result.ts';
import { checkJsonText } from './json-file.ts';

export function validateThemeContent(text: string, file = 'theme.json'): ValidationResult {
  return checkJsonText(text, file, PresetThemeSchema);
}

export function validateThemeOverrideContent(text: string, file = 'theme.json'): ValidationResult {
  return checkJsonText(text, file, ThemeOverrideSchema);
}

export function isValidThemeFile(path: string): boolean {
  try {
    return validateThemeContent(readFileSync(path, 'utf8')).valid;
  } catch {
    return false;
  }
}
