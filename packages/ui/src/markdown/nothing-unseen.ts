import type { Nodes, Root } from 'mdast';
import { escapeHidden } from '../foreign/hidden-text.ts';

/** Of the commands of formulas, those that draw all their words, each in a place of its own. */
const PLAIN_COMMANDS = new Set(
  `frac sqrt text mathrm mathbf mathbb mathcal left right sum prod int lim log ln exp sin cos tan max min cdot times div
  pm le leq ge geq ne neq approx equiv sim infty partial nabla in notin subset cup cap forall exists to rightarrow
  Rightarrow ldots cdots alpha beta gamma delta epsilon varepsilon eta theta kappa lambda mu nu xi pi rho sigma tau phi
  varphi chi psi omega Gamma Delta Theta Lambda Xi Pi Sigma Phi Psi Omega \\ { } | , ; :`.split(/\s+/),
);

/** Lines of a diagram that are not drawn, or that can hide others. */
const HIDES_IN_DIAGRAM =
  /%%|@\{|:::|^\s*(?:---|(?:style|classDef|linkStyle|acc(?:Title|Descr)|click|links?|properties)\b)/m;

const isPlainFormula = (formula: string): boolean =>
  !formula.includes('%') &&
  [...formula.matchAll(/\\([A-Za-z]+|.)/gs)].every(([, command = '']) => PLAIN_COMMANDS.has(command));

const ADDRESS = /^(?:https?:\/\/|www\.|[\w-]+(?:\.[\w-]+)+\/)\S*$/i;

const wordsOf = (node: Nodes): string =>
  'value' in node ? node.value : 'children' in node ? node.children.map(wordsOf).join('') : '';

const withoutScheme = (address: string): string | undefined =>
  URL.parse(/^https?:/i.test(address) ? address : `https://${address}`)?.href.replace(/^https?:/, '');

/** A link that reads as one address and leads to another. */
function namesAnotherAddress(url: string, words: string): boolean {
  return ADDRESS.test(words) && /^(?:https?:|\/\/)/i.test(url) && withoutScheme(url) !== withoutScheme(words);
}

/** More would be pushed out at the side, or be left no room for a letter. */
const MOST_INDENTS = 8;
const MOST_COLUMNS = 10;

function hidesText(node: Nodes, indents = 0): boolean {
  if (node.type === 'definition' || node.type === 'footnoteDefinition') return true;
  if (['title', 'meta', 'alt'].some((field) => node[field as keyof Nodes])) return true;
  if (node.type === 'link' && namesAnotherAddress(node.url, wordsOf(node).trim())) return true;
  if (node.type === 'table') {
    const columns = node.align?.length ?? 0;
    if (columns > MOST_COLUMNS || node.children.some((row) => row.children.length > columns)) return true;
  }
  if (node.type === 'code') return node.lang === 'mermaid' && HIDES_IN_DIAGRAM.test(node.value);
  if (/math/i.test(node.type) && 'value' in node) return !isPlainFormula(node.value);
  const inner = indents + Number(node.type === 'list' || node.type === 'blockquote');
  return inner > MOST_INDENTS || ('children' in node && node.children.some((child) => hidesText(child, inner)));
}

/** Markdown can write any character by its name. */
function spellOut(node: Nodes): void {
  if (node.type === 'text') node.value = escapeHidden(node.value);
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
