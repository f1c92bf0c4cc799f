import type { LanguageDetectorModule } from 'i18next';

export const LANGUAGE_KEY = 'velto-language';

/** Knows only the user's own choice; the system's language is never asked. */
export const languageDetector: LanguageDetectorModule = {
  type: 'languageDetector',
  detect: () => localStorage.getItem(LANGUAGE_KEY) ?? 'en',
  cacheUserLanguage: (code) => localStorage.setItem(LANGUAGE_KEY, code),
};
