const CODE = /(```[\s\S]*?(?:```|$)|~~~[\s\S]*?(?:~~~|$)|`[^`\n]*`)/;
/** A closing sign before a digit, or one beside a blank, belongs to an amount of money. */
const SINGLE_DOLLARS = /(?<![\\$\w])\$(?![\s$])([a-zA-Z]|(?=[^$\n]*[\\^_={}])[^$\n]+)(?<![\s\\])\$(?![\w$])/g;

/** The renderer draws a formula large and centred only when the signs stand on lines of their own. */
const OWN_LINE = /(?<=\n)( *)\$\$(?!\$)([^$\n]+)\$\$ *(?=\n)/g;

/**
 * Models write formulas between single dollar signs, which the renderer leaves alone because of prices. A single
 * letter, and what holds a sign that only formulas have, is turned into the form that it reads.
 */
export function normaliseInlineMath(text: string): string {
  if (!text.includes('$')) return text;
  const toFormulas = (prose: string) =>
    prose.replace(OWN_LINE, '$1$$$$\n$1$2\n$1$$$$').replace(SINGLE_DOLLARS, '$$$$$1$$$$');
  return `\n${text}\n`
    .split(CODE)
    .map((part, index) => (index % 2 === 1 ? part : toFormulas(part)))
    .join('')
    .slice(1, -1);
}
