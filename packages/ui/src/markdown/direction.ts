import type { Root, RootContent } from 'hast';

const FROM_RIGHT = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/gu;

/** To go through all of a long text anew with each of its words would take longer than to show it. */
const TELLS_ENOUGH = 2000;

/** By most of its letters: by the first one, as a browser does it, "React" would turn a whole Hebrew list around. */
export function directionOf(text: string): 'rtl' | undefined {
  const start = text.slice(0, TELLS_ENOUGH);
  const letters = start.match(FROM_RIGHT)?.length ?? 0;
  return letters > 0 && letters * 2 > (start.match(/\p{L}/gu)?.length ?? 0) ? 'rtl' : undefined;
}

const wordsOf = (node: RootContent): string => {
  if (node.type === 'text') return node.value;
  return node.type === 'element' && node.tagName !== 'code' ? node.children.map(wordsOf).join('') : '';
};

/** A plugin by which blocks in Arabic or Hebrew run from the right, with their marks and columns. */
export const setDirections = () => (root: Root) => {
  for (const block of root.children) if (block.type === 'element') block.properties.dir = directionOf(wordsOf(block));
};
