import type { Parents, Root } from 'mdast';

const LINE_BREAK = /^<br\s*\/?>$/i;

function breakLines(parent: Parents): void {
  for (const [index, child] of parent.children.entries()) {
    if (child.type === 'html' && LINE_BREAK.test(child.value)) parent.children[index] = { type: 'break' };
    else if ('children' in child) breakLines(child);
  }
}

/** A plugin for the one tag that a table cannot do without. All others are shown as they are written. */
export const readLineBreaks = () => (root: Root) => breakLines(root);
