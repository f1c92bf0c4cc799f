/** The languages of the user interface, in the order in which they are offered. */
export const SUPPORTED_LANGUAGE_CODES = ['en', 'es', 'zh-Hans', 'ja', 'hu', 'de', 'pl', 'uk'] as const;

export type LanguageCode = (typeof SUPPORTED_LANGUAGE_CODES)[number];

export const LANGUAGES: Readonly<Record<LanguageCode, { nativeName: string }>> = {
  en: { nativeName: 'English' },
  es: { nativeName: 'Español' },
  'zh-Hans': { nativeName: '简体中文' },
  ja: { nativeName: '日本語' },
  hu: { nativeName: 'Magyar' },
  de: { nativeName: 'Deutsch' },
  pl: { nativeName: 'Polski' },
  uk: { nativeName: 'Українська' },
};

export function isLanguageCode(value: unknown): value is LanguageCode {
  return (SUPPORTED_LANGUAGE_CODES as readonly unknown[]).includes(value);
}
