import { parseMarkdownIntoBlocks } from 'streamdown/core';
import { countLines } from './parse-cost.ts';

/** All but very long texts are drawn at once. */
const LONGEST_WHOLE = 100_000;
const CHAPTER = 20_000;
/** Drawing the smallest block costs about as much as this many characters. */
const SIZE_OF_LINE = 100;
const SIZE_OF_SIGN = 10;
const FORMULAS = /\$\$|\\[([]|(?:```[^`\n]*|~~~[^~\n]*)(?:math|latex|&)/;

/** What it costs to draw, in characters of ordinary text. */
export const sizeOf = (text: string): number =>
  text.length * (FORMULAS.test(text) ? SIZE_OF_SIGN : 1) + countLines(text) * SIZE_OF_LINE;

/**
 * How much of a text is drawn at once, if that is not all: what has been there before it grew this long has to stay.
 */
export const sizeOfFirstChapter = (textAtFirst: string): number =>
  sizeOf(textAtFirst) <= LONGEST_WHOLE ? LONGEST_WHOLE : CHAPTER;

export function cutIntoChapters(text: string, sizeOfFirst = CHAPTER): string[] {
  if (sizeOf(text) <= LONGEST_WHOLE) return [text];
  const blocks = parseMarkdownIntoBlocks(text).map((block) => ({ block, size: sizeOf(block) }));
  if (blocks.reduce((sum, { size }) => sum + size, 0) <= LONGEST_WHOLE) return [text];
  const chapters = [''];
  let left = sizeOfFirst;
  for (const { block, size } of blocks) {
    if (size > left && chapters.at(-1)) {
      chapters.push('');
      left = CHAPTER;
    }
    chapters[chapters.length - 1] += block;
    left -= size;
  }
  return chapters;
}
