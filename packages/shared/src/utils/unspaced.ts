/** Chinese and Japanese, with their punctuation, stand without blanks. For a character class, with the flag "u". */
export const UNSPACED = String.raw`\p{Script=Han}\u3000-\u30FF\uFF00-\uFF65`;
