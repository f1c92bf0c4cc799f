import type { Link, Nodes, Root } from 'mdast';
import { escapeHidden } from '../foreign/hidden-text.ts';

/** Of the commands of formulas, those that draw all their words, each in a place of its own. */
const PLAIN_COMMANDS = new Set(
  `frac sqrt text mathrm mathbf mathbb mathcal left right sum prod int lim log ln exp sin cos tan max min cdot times div
  pm le leq ge geq ne neq approx equiv sim infty partial nabla in notin subset cup cap forall exists to rightarrow
  Rightarrow ldots cdots alpha beta gamma delta epsilon varepsilon eta theta kappa lambda mu nu xi pi rho sigma tau phi
  varphi chi psi omega Gamma Delta Theta Lambda Xi Pi Sigma Phi Psi Omega \\ { } | , ; :`.split(/\s+/),
);

/** A longer one leads out at the side, since formulas don't wrap. */
const LONGEST_FORMULA = 50;
/** Each level is drawn smaller than the one around it. */
const DEEP_FORMULA = /(?:\{[^}]*){4}/;

const isPlainFormula = (formula: string): boolean =>
  !formula.includes('%') &&
  !DEEP_FORMULA.test(formula) &&
  formula.replaceAll(/\\[A-Za-z]+/g, '\\').length <= LONGEST_FORMULA &&
  [...formula.matchAll(/\\([A-Za-z]+|.)/gs)].every(([, command = '']) => PLAIN_COMMANDS.has(command));

const wordsOf = (node: Nodes): string =>
  'value' in node ? node.value : 'children' in node ? node.children.map(wordsOf).join('') : '';

const withoutScheme = (address: string): string | undefined =>
  URL.parse(/^https?:/i.test(address) ? address : `https://${address}`)?.href.replace(/^https?:/, '');

/** More would be pushed out at the side, or be left no room for a letter. */
const MOST_INDENTS = 8;
const MOST_COLUMNS = 10;

/** Only this much of a language is shown above its code. */
const LANGUAGE = /^[\w-]{0,20}[+#]{0,2}$/;
/** More than a line of them, which would part the code from what follows. */
const BLANKS = /[ \t\u3000]{60}|\t{9}/;

function hidesText(node: Nodes, indents = 0): boolean {
  if (['definition', 'footnoteDefinition', 'image', 'imageReference'].includes(node.type)) return true;
  if (('title' in node && node.title) || ('meta' in node && node.meta)) return true;
  if (node.type === 'table') {
    const columns = node.align?.length ?? 0;
    if (columns > MOST_COLUMNS || node.children.some((row) => row.children.length > columns)) return true;
  }
  if (node.type === 'code' && (!LANGUAGE.test(node.lang ?? '') || BLANKS.test(node.value))) return true;
  const kind = node.type === 'code' ? (node.lang ?? '') : node.type;
  if (/math/i.test(kind) && 'value' in node && !isPlainFormula(node.value)) return true;
  const inner = indents + Number(node.type === 'list' || node.type === 'blockquote');
  return inner > MOST_INDENTS || ('children' in node && node.children.some((child) => hidesText(child, inner)));
}

/** Where a link leads stands behind it, unless its words say just that. */
function writeOutTarget(link: Link): void {
  const words = wordsOf(link).trim();
  const target = link.url.replace(/^mailto:/i, '');
  if (words === target || (/^(?:https?:|\/\/)/i.test(target) && withoutScheme(target) === withoutScheme(words))) return;
  link.children.push({ type: 'text', value: ` (${link.url})` });
}

/** Lines of signs, entities and commands only. Most draw next to nothing. */
const ENTITY_OR_COMMAND = /&#?\w+;|\\[A-Za-z]+/g;
const EMPTY_LINES = /\n(?:[^\p{L}\p{N}\n]*\n){10}/u;

/** What follows would be pushed out of view. */
export const hasEmptyStretch = (text: string): boolean =>
  EMPTY_LINES.test(`\n${text.replaceAll(ENTITY_OR_COMMAND, '')}`) || /\u3000{24}/.test(text);

/** Not in the source, where the addresses of links stand, and where a character can be written by its name. */
function spellOut(node: Nodes): void {
  if (node.type === 'link') writeOutTarget(node);
  if ('value' in node) node.value = escapeHidden(node.value);
  else if ('children' in node) node.children.forEach(spellOut);
}

/** A plugin for text that is to be approved: a block with words that would not be drawn is shown as its source. */
export function nothingUnseen() {
  return (root: Root, file: { toString(): string }): undefined => {
    const source = file.toString();
    spellOut(root);
    root.children = root.children.map((block) => {
      const { start, end } = block.position ?? {};
      if (!hidesText(block)) return block;
      const value = source.slice(start?.offset, end?.offset);
      // Not as code, which would scroll long lines out of sight, nor as prose, which would lose lines and indents.
      const hChildren = [{ type: 'text' as const, value }];
      return { type: 'paragraph', children: [{ type: 'text', value, data: { hName: 'samp', hChildren } }] };
    });
  };
}
