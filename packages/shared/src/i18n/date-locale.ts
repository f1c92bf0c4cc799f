import { isLanguageCode } from './languages.ts';
import { LOCALE_REGISTRY } from './registry.ts';

/** English dates stand in for a language that is not offered. */
export const getDateLocale = (code: string): string => LOCALE_REGISTRY[isLanguageCode(code) ? code : 'en'].dateLocale;
