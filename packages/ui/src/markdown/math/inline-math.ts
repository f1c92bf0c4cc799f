/** The last kind is only indented, as is the text of a list. */
const CODE =
  /(```[\s\S]*?(?:```|$)|~~~[\s\S]*?(?:~~~|$)|`[^`\n]*`|(?<=\n(?![\s>]|[-+*] |\d+[.)])[^\n]+\n{2,})(?: {4}|\t)[\s\S]*?(?=\n\S|$))/;
/** A closing sign before a digit, or one beside a blank, belongs to an amount of money. */
const SINGLE_DOLLARS = /(?<![\\$\w])\$(?![\s$])([a-zA-Z]|(?=[^$\n]*[\\^_={}])[^$\n]+)(?<![\s\\])\$(?![\w$])/g;

/**
 * To Markdown these are plain brackets. They stay that around words, around the number of a note, and behind a word, as
 * in an address or `list\[i+1\]`. None holds another, so that no text is gone through more than once.
 */
const IN_BRACKETS =
  /(?<![\\\w/])\\(?:\(((?:\\[^()\n]|[^\\\n]){1,1000})\\\)|\[((?:\\[^[\]]|(?!\n *[\n>])[^\\]){1,2000})\\\])/g;
const SIGN = /[\\^=+<>]|\b[a-z]_/i;
const WORD = /[a-z]{2}|[^\0-\u007F]/i;

/** To LaTeX a "%" begins a comment: "50%" would be drawn as 50, and nothing of what follows. */
const withPercents = (formula: string): string =>
  formula.replaceAll(/\\[^]|%/g, (sign) => (sign === '%' ? '\\%' : sign));

function toDollars(whole: string, inLine = '', displayed = ''): string {
  const formula = inLine || displayed;
  const isPlain = !SIGN.test(formula) && (displayed || WORD.test(formula));
  if (isPlain || formula.includes('</')) return whole;
  // On several lines, the signs would enclose something else within a list or behind words.
  return `$$${withPercents(formula.trim().replaceAll(/\n\s*/g, ' '))}$$`;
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
      .replace(SINGLE_DOLLARS, (_, formula: string) => `$$${withPercents(formula)}$$`);
  return `\n${text}\n`
    .split(CODE)
    .map((part, index) => (index % 2 === 1 ? part : toFormulas(part)))
    .join('')
    .slice(1, -1);
}
