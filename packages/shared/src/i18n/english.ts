import en from './locales/en.json' with { type: 'json' };

/** For who needs no other language: the registry brings all of them into a page's first script. */
export const ENGLISH: Readonly<Record<string, string>> = en;

/** Of a key that must have its text before anything compiles. */
export const inEnglish = (key: keyof typeof en): string => en[key];
