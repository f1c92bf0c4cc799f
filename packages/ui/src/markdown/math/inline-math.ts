const CODE = /(```[\s\S]*?(?:```|$)|`[^`\n]*`)/;
/** A closing sign before a digit, or one beside a blank, belongs to an amount of money. */
const SINGLE_DOLLARS = /(?<![\\$\w])\$(?![\s$])([a-zA-Z]|(?=[^$\n]*[\\^_={}])[^$\n]+)(?<![\s\\])\$(?![\w$])/g;

/**
 * Models write formulas between single dollar signs, which the renderer leaves alone because of prices. A single
 * letter, and what holds a sign that only formulas have, is turned into the form that it reads.
 */
export function normaliseInlineMath(text: string): string {
  if (!text.includes('$')) return text;
  return text
    .split(CODE)
    .map((part, index) => (index % 2 === 1 ? part : part.replace(SINGLE_DOLLARS, '$$$$$1$$$$')))
    .join('');
}
