const LONGEST_WORD = 1000;
/** Browsers lay out these quickly at any length. */
const SIMPLE = String.raw`\p{Script=Latin}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}`;
const SLOW_LETTER = new RegExp(String.raw`[[\p{L}\p{M}]--[${SIMPLE}]]`, 'v');
/** Also digits and signs, and the blank that doesn't part a number from its unit. */
const IN_WORD = String.raw`[^ \t\r\n${SIMPLE}]`;
const WORD = new RegExp(`${IN_WORD}+`, 'gv');
const PIECE = new RegExp(`.{${LONGEST_WORD}}(?=.)`, 'gsu');
/** An endless word fills at least one part of this length. A part can end between the halves of a letter. */
const PART = LONGEST_WORD / 2;
const WHOLE_PART = new RegExp(`^${IN_WORD}*$`, 'v');

/**
 * Of a text without one, as nearly all are, this looks at a few letters. Each streamed piece of an answer asks anew.
 */
function mayHoldEndlessWord(text: string): boolean {
  for (let end = PART; end <= text.length; end += PART) if (WHOLE_PART.test(text.slice(end - PART, end))) return true;
  return false;
}

const breakWord = (word: string): string =>
  word.length > LONGEST_WORD && SLOW_LETTER.test(word) ? word.replace(PIECE, '$& ') : word;

/**
 * For every text that is drawn: a word of a hundred thousand Arabic letters or accents stalls a browser for minutes,
 * since its time grows with the square of the length.
 */
export const breakEndlessWords = (text: string): string =>
  mayHoldEndlessWord(text) ? text.replace(WORD, breakWord) : text;
