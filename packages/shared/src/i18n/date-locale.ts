import { isLanguageCode, LANGUAGES } from './languages.ts';

/** English dates stand in for a language that is not offered. */
export const getDateLocale = (code: string): string => LANGUAGES[isLanguageCode(code) ? code : 'en'].dateLocale;
