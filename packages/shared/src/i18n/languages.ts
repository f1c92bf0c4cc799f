/** The languages of the user interface, in the order in which they are offered. */
export const SUPPORTED_LANGUAGE_CODES = ['en', 'es', 'zh-Hans', 'ja', 'hu', 'de', 'pl', 'uk'] as const;

export type LanguageCode = (typeof SUPPORTED_LANGUAGE_CODES)[number];

export interface Language {
  nativeName: string;
  /** How dates are written in the language, as a locale of `Intl`. */
  dateLocale: string;
}

export const LANGUAGES: Readonly<Record<LanguageCode, Language>> = {
  en: { nativeName: 'English', dateLocale: 'en-US' },
  es: { nativeName: 'Español', dateLocale: 'es' },
  'zh-Hans': { nativeName: '简体中文', dateLocale: 'zh-CN' },
  ja: { nativeName: '日本語', dateLocale: 'ja' },
  hu: { nativeName: 'Magyar', dateLocale: 'hu' },
  de: { nativeName: 'Deutsch', dateLocale: 'de' },
  pl: { nativeName: 'Polski', dateLocale: 'pl' },
  uk: { nativeName: 'Українська', dateLocale: 'uk' },
};

export function isLanguageCode(value: unknown): value is LanguageCode {
  return (SUPPORTED_LANGUAGE_CODES as readonly unknown[]).includes(value);
}
