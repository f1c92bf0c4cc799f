import en from './locales/en.json' with { type: 'json' };

/** For who needs no other language: the registry brings all of them into a page's first script. */
export const ENGLISH: Readonly<Record<string, string>> = en;
