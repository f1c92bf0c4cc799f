const QUICK = ['Latin', 'Cyrillic', 'Greek', 'Han', 'Hiragana', 'Katakana', 'Hangul', 'Common', 'Inherited'];
const QUICK_LETTERS = QUICK.map((script) => String.raw`\p{Script=${script}}`).join('');
const SLOW = new RegExp(String.raw`[[\p{L}--[${QUICK_LETTERS}]]\u202a-\u202e\u2066-\u2069\u3000]`, 'v');

/**
 * Whether a browser's time for one paragraph grows with the square of its length, as it does for Arabic, Hebrew or
 * Thai: it sorts the directions of all its words, and looks for the ends of those that have none. The wide blank of
 * Japanese does the same beside Latin letters.
 */
export const isSlowToLayOut = (text: string): boolean => SLOW.test(text);

/**
 * Where letters are fitted to their neighbours, as in "AVAV", a browser fits all the rest of a word anew for each of
 * its lines. Some models end in one letter that they repeat for ever, and the data of a file can be such a word, too.
 */
export const hasEndlessWord = (text: string): boolean => /(?<!\S)\S{1000}/.test(text);
