import type { InitOptions } from 'i18next';
import { SUPPORTED_LANGUAGE_CODES } from './languages.ts';

/** What holds in every process and page, wherever its texts come from. */
export const I18N_SETTINGS = {
  fallbackLng: 'en',
  supportedLngs: SUPPORTED_LANGUAGE_CODES,
  // Keys are whole names with dots in them, not paths into nested records.
  keySeparator: false,
  nsSeparator: false,
  interpolation: { escapeValue: false },
  initAsync: false,
} satisfies InitOptions;
