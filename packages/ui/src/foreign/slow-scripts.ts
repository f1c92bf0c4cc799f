const QUICK = ['Latin', 'Cyrillic', 'Greek', 'Han', 'Hiragana', 'Katakana', 'Hangul', 'Common', 'Inherited'];
const QUICK_LETTERS = QUICK.map((script) => String.raw`\p{Script=${script}}`).join('');
const SLOW = new RegExp(String.raw`[[\p{L}--[${QUICK_LETTERS}]]\u202a-\u202e\u2066-\u2069]`, 'v');

/**
 * Whether a browser's time for one paragraph grows with the square of its length, as it does for Arabic, Hebrew or Thai:
 * it sorts the directions of all its words, and looks for the ends of those that have none.
 */
export const isSlowToLayOut = (text: string): boolean => SLOW.test(text);
