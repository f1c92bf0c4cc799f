import type { Element, ElementContent, Root, RootContent } from 'hast';
import { isSlowToLayOut } from '../foreign/slow-scripts.ts';
import { cutIntoParts, inViewOnly, LONGEST_PART } from '../foreign/LongText.tsx';

/** Elements that hold blocks, never words of their own. */
const STRUCTURE = new Set(['ul', 'ol', 'table', 'thead', 'tbody', 'tr', 'blockquote', 'section']);
/** Elements whose components take the text as a whole, and have parts of their own. */
const WHOLE = new Set(['pre', 'samp']);

export const textOf = (node: Root | RootContent): string =>
  'value' in node ? node.value : 'children' in node ? node.children.map(textOf).join('') : '';

function toPart(children: ElementContent[]): Element {
  const style = inViewOnly(children.map(textOf).join(''));
  // The library passes a style on as it is, though its types know only text.
  return { type: 'element', tagName: 'span', properties: { className: ['block'], style: style as never }, children };
}

function gatherParts(children: ElementContent[]): ElementContent[] {
  const parts: ElementContent[][] = [[]];
  let length = 0;
  for (const child of children) {
    const own = textOf(child).length;
    if (length > 0 && length + own > LONGEST_PART) {
      parts.push([]);
      length = 0;
    }
    parts.at(-1)!.push(child);
    length += own;
  }
  return parts.length > 1 ? parts.map(toPart) : children;
}

const cut = (node: ElementContent): ElementContent[] =>
  node.type === 'text' ? cutIntoParts(node.value).map((value) => ({ type: 'text', value })) : [node];

function cutParagraphs(parent: Root | Element): void {
  for (const child of parent.children) if (child.type === 'element' && !WHOLE.has(child.tagName)) cutParagraphs(child);
  if (parent.type === 'element' && !STRUCTURE.has(parent.tagName))
    parent.children = gatherParts(parent.children.flatMap(cut));
}

/**
 * A plugin for paragraphs in Arabic, Hebrew or Hindi, such as an hour's transcript: laid out as one they would stall
 * the window. In parts they only begin a new line now and then.
 */
export const partLongParagraphs = () => (root: Root) => {
  const text = textOf(root);
  if (text.length > LONGEST_PART && isSlowToLayOut(text)) cutParagraphs(root);
};
