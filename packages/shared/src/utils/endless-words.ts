const LONGEST_WORD = 1000;
/** Browsers lay out these quickly at any length. */
const SIMPLE = String.raw`\p{Script=Latin}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}`;
const WORD = new RegExp(String.raw`[[\p{L}\p{M}]--[${SIMPLE}]]+`, 'gv');
const PIECE = new RegExp(`.{${LONGEST_WORD}}(?=.)`, 'gsu');

/**
 * For every text that is drawn: a word of a hundred thousand Arabic letters or accents stalls a browser for minutes,
 * since its time grows with the square of the length.
 */
export const breakEndlessWords = (text: string): string =>
  text.length <= LONGEST_WORD
    ? text
    : text.replace(WORD, (word) => (word.length > LONGEST_WORD ? word.replace(PIECE, '$& ') : word));
