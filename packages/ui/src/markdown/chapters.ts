import { parseMarkdownIntoBlocks } from 'streamdown/core';

/** So much is drawn at once, as all but very long texts are. */
const FIRST_CHAPTER = 100_000;
const LATER_CHAPTER = 20_000;
/** Drawing the smallest block costs about as much as this many characters. */
const SIZE_OF_LINE = 100;
const SIZE_OF_SIGN = 10;
const FORMULAS = /\$\$|\\[([]|(?:```[^`\n]*|~~~[^~\n]*)(?:math|latex|&)/;

export const countLines = (text: string): number => text.match(/[^\n]+/g)?.length ?? 0;
/** What it costs to draw, in characters of ordinary text. */
export const sizeOf = (text: string): number =>
  text.length * (FORMULAS.test(text) ? SIZE_OF_SIGN : 1) + countLines(text) * SIZE_OF_LINE;

export function cutIntoChapters(text: string): string[] {
  if (sizeOf(text) <= FIRST_CHAPTER) return [text];
  const chapters = [''];
  let left = FIRST_CHAPTER;
  for (const block of parseMarkdownIntoBlocks(text)) {
    const size = sizeOf(block);
    if (size > left && chapters.at(-1)) {
      chapters.push('');
      left = LATER_CHAPTER;
    }
    chapters[chapters.length - 1] += block;
    left -= size;
  }
  return chapters;
}
