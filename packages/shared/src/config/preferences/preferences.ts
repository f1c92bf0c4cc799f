import { isLanguageCode, LANGUAGES, type LanguageCode } from '../../i18n/languages.ts';
import { readJsonFileSync } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { writeJsonFile } from '../../utils/disk/json-store.ts';
import { ensureConfigDir } from '../defaults.ts';
import { PREFERENCES_FILE } from '../paths.ts';
import type { UserPreferences } from '../types.ts';

export { getPreferencesPath } from '../paths.ts';

const MERGED_FIELDS = new Set(['location', 'diffViewer']);

/** Never throws; a missing or damaged file reads as an empty record. */
export function loadPreferences(): UserPreferences {
  try {
    const stored = readJsonFileSync(PREFERENCES_FILE);
    if (!isRecord(stored)) return {};
    // Older versions kept the language under a key of its own.
    const { language: _language, ...preferences } = stored;
    return preferences;
  } catch {
    return {};
  }
}

export function savePreferences(preferences: UserPreferences): void {
  ensureConfigDir();
  preferences.updatedAt = Date.now();
  writeJsonFile(PREFERENCES_FILE, preferences, isRecord);
}

/** `location` and `diffViewer` are merged field by field; a field left undefined keeps its value. */
export function updatePreferences(updates: Partial<UserPreferences>): UserPreferences {
  const preferences: Record<string, unknown> = { ...loadPreferences() };
  for (const [key, value] of Object.entries(updates)) {
    if (value === undefined) continue;
    const current = preferences[key];
    const isMerged = MERGED_FIELDS.has(key) && isRecord(current) && isRecord(value);
    preferences[key] = isMerged ? { ...current, ...value } : value;
  }
  savePreferences(preferences);
  return preferences;
}

export function getPersistedUiLanguage(): LanguageCode | undefined {
  const { uiLanguage } = loadPreferences();
  return isLanguageCode(uiLanguage) ? uiLanguage : undefined;
}

export function setPersistedUiLanguage(code: LanguageCode): void {
  const preferences = loadPreferences();
  if (preferences.uiLanguage !== code) savePreferences({ ...preferences, uiLanguage: code });
}

/** The language in which sessions get their titles, by its own name. */
export function resolveTitleLanguageName(): string | undefined {
  const code = getPersistedUiLanguage();
  return code && LANGUAGES[code].nativeName;
}

/** Whether agents may add a co-author line to commits. */
export function getCoAuthorPreference(): boolean {
  return loadPreferences().includeCoAuthoredBy !== false;
}
