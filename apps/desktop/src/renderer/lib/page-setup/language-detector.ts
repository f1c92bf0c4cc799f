import type { i18n as I18n, LanguageDetectorModule } from 'i18next';

const LANGUAGE_KEY = 'velto-language';

/** Chosen in another window. Written back, one could replace a newer choice made there. */
const followed = new Set<string>();

/** Knows only the user's own choice; the system's language is never asked. */
export const languageDetector: LanguageDetectorModule = {
  type: 'languageDetector',
  detect: () => localStorage.getItem(LANGUAGE_KEY) ?? 'en',
  cacheUserLanguage: (code) => {
    if (!followed.has(code)) localStorage.setItem(LANGUAGE_KEY, code);
  },
};

export function followOtherWindows(i18n: I18n): void {
  window.addEventListener('storage', ({ key, newValue: code }) => {
    if (key !== LANGUAGE_KEY || !code) return;
    followed.add(code);
    void i18n.changeLanguage(code).finally(() => followed.delete(code));
  });
}
