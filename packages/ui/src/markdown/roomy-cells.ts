import type { Element, Root } from 'hast';
import { textOf } from './long-paragraphs.ts';

const SHORT_TEXT = 40;
const LONGEST_LABEL = 10;

function classFor(text: string): string[] | undefined {
  if (text.length > SHORT_TEXT) return ['min-w-[10em]'];
  return text.length <= LONGEST_LABEL ? ['break-keep'] : undefined;
}

/**
 * A browser keeps only words whole: in a table that is too wide for its place, and has to be scrolled anyway, it would
 * set every text with one word to a line, and a label in Chinese or Japanese with one letter. With much more room,
 * tables of four columns would have to be scrolled too.
 */
function makeRoom(parent: Root | Element): void {
  for (const child of parent.children) {
    if (child.type !== 'element') continue;
    if (child.tagName === 'td') child.properties.className = classFor(textOf(child));
    else makeRoom(child);
  }
}

/** A plugin by which the texts in wide tables stay readable. */
export const giveCellsRoom = () => makeRoom;
