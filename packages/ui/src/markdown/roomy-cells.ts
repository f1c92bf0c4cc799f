import type { Element, Root } from 'hast';
import { textOf } from './long-paragraphs.ts';

const SHORT_TEXT = 40;
/** Two letters take about one em, and so a text has three or four lines, or more where it is long. */
const roomFor = (text: string) => ({ minWidth: `${Math.min(2 + text.length / 6, 18)}em` });

/**
 * A browser keeps only words whole: in a table that is too wide for its place, and has to be scrolled anyway, it would
 * set every text with one word to a line.
 */
function makeRoom(parent: Root | Element): void {
  for (const child of parent.children) {
    if (child.type !== 'element') continue;
    if (child.tagName !== 'td') makeRoom(child);
    else if (textOf(child).length > SHORT_TEXT) child.properties.style = roomFor(textOf(child)) as never;
  }
}

/** A plugin by which the texts in wide tables stay readable. */
export const giveCellsRoom = () => makeRoom;
