import type { Element, Root } from 'hast';
import { textOf } from './long-paragraphs.ts';

const SHORT_TEXT = 40;

/**
 * A browser keeps only words whole: in a table that is too wide for its place, and has to be scrolled anyway, it would
 * set every text with one word to a line. With much more room, tables of four columns would have to be scrolled too.
 */
function makeRoom(parent: Root | Element): void {
  for (const child of parent.children) {
    if (child.type !== 'element') continue;
    if (child.tagName !== 'td') makeRoom(child);
    else if (textOf(child).length > SHORT_TEXT) child.properties.className = ['min-w-[10em]'];
  }
}

/** A plugin by which the texts in wide tables stay readable. */
export const giveCellsRoom = () => makeRoom;
