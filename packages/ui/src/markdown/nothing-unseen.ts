import type { Nodes, Root } from 'mdast';

/** Formulas can leave room for words instead of drawing them, and have comments. */
const HIDES_IN_FORMULA = /\\[hv]?phantom|\\(?:text)?color|(?<!\\)%/;

function hidesText(node: Nodes): boolean {
  if (node.type === 'definition' || node.type === 'footnoteDefinition') return true;
  if (('title' in node && node.title) || ('meta' in node && node.meta)) return true;
  if (node.type === 'table' && node.children.some((row) => row.children.length > (node.align?.length ?? 0)))
    return true;
  if (node.type === 'code' && node.lang === 'mermaid') return node.value.includes('%%');
  const isFormula = /math/i.test(node.type) || (node.type === 'code' && /^(?:math|latex)$/.test(node.lang ?? ''));
  if (isFormula && 'value' in node) return HIDES_IN_FORMULA.test(node.value);
  return 'children' in node && node.children.some(hidesText);
}

/** A plugin for text that is to be approved: a block with words that would not be drawn is shown as its source. */
export function nothingUnseen() {
  return (root: Root, file: { toString(): string }): undefined => {
    const source = file.toString();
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
