const NOT_COMPOSED: Record<string, string> = { ß: 'ss', æ: 'ae', ø: 'o', ł: 'l' };

/** In lower case and without accents: an id made of "Prüfung" would else read "pr-fung". */
export const toPlainLetters = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/\p{Mark}/gu, '')
    .replace(/[ßæøł]/g, (letter) => NOT_COMPOSED[letter]!);
