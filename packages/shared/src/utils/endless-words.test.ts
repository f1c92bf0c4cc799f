/*
 * Checks how many pieces over-long words are cut into, and that only blanks are added.
 */
import { expect, it } from 'vitest';
import { breakEndlessWords } from './endless-words.ts';

// A blank follows each 1000 characters that have more behind them: 2500 letters give 3 pieces,
// 7500 give 8.
it.each([
  ['an Arabic word', 'ب', 3],
  ['a Hebrew word with digits and signs', 'ב1.', 8],
  ['an accent', '\u0301', 3],
  ['a word of an old script', '\u{10400}', 3],
  ['a Latin word', 'x', 1],
  ['an encoded picture with a Russian name', 'ж(data:image/png;base64,iVBORw0KGgo', 1],
  ['a Japanese text', '日本語、', 1],
])('breaks %s that never ends, if a browser needs it', (_, letter, pieces) => {
  const text = letter.repeat(2500);
  const broken = breakEndlessWords(text);
  expect([broken.split(' ').length, broken.replaceAll(' ', '')]).toEqual([pieces, text]);
});
