const CODE = /(```[\s\S]*?(?:```|$)|~~~[\s\S]*?(?:~~~|$)|`[^`\n]*`)/;
/** A closing sign before a digit, or one beside a blank, belongs to an amount of money. */
const SINGLE_DOLLARS = /(?<![\\$\w])\$(?![\s$])([a-zA-Z]|(?=[^$\n]*[\\^_={}])[^$\n]+)(?<![\s\\])\$(?![\w$])/g;

/**
 * To Markdown these are plain brackets. They stay that around words, and around the number of a note. None holds
 * another, so that no text is gone through more than once.
 */
const IN_BRACKETS = /(?<!\\)\\\(((?:[^\\\n]|\\[^()\n]){1,1000})\\\)|(?<!\\)\\\[((?:[^\\]|\\[^[\]]){1,2000})\\\]/g;
const PARAGRAPH_END = /\n[ \t]*\n/;
const SIGN = /[\\^=+<>]|\b[a-z]_/i;
const WORD = /[a-z]{2}|[^\0-\u007F]/i;

function toDollars(whole: string, inLine = '', displayed = ''): string {
  const formula = (inLine || displayed).trim();
  if (PARAGRAPH_END.test(formula) || (!SIGN.test(formula) && (displayed || WORD.test(formula)))) return whole;
  return formula.includes('\n') ? `$$\n${formula}\n$$` : `$$${formula}$$`;
}

/** The renderer draws a formula large and centred only when the signs stand on lines of their own. */
const OWN_LINE = /(?<=\n)( *)\$\$(?!\$)([^$\n]+)\$\$ *(?=\n)/g;

/**
 * Models write formulas between single dollar signs, which the renderer leaves alone because of prices, or as in LaTeX:
 * `\(x\)` and `\[x\]`. A single letter, and what holds a sign that only formulas have, is turned into the form that
 * it reads.
 */
export function normaliseInlineMath(text: string): string {
  if (!/\$|\\[([]/.test(text)) return text;
  const toFormulas = (prose: string) =>
    prose
      .replace(IN_BRACKETS, toDollars)
      .replace(OWN_LINE, '$1$$$$\n$1$2\n$1$$$$')
      .replace(SINGLE_DOLLARS, '$$$$$1$$$$');
  return `\n${text}\n`
    .split(CODE)
    .map((part, index) => (index % 2 === 1 ? part : toFormulas(part)))
    .join('')
    .slice(1, -1);
}
