import { startTransition, useEffect, useState, type ReactNode } from 'react';
import { parseMarkdownIntoBlocks } from 'streamdown/core';

/** So much is drawn at once, as all but very long texts are. */
const FIRST_CHAPTER = 100_000;
const LATER_CHAPTER = 20_000;
/** Drawing the smallest block costs about as much as this many characters. */
const SIZE_OF_LINE = 100;
const SIZE_OF_SIGN = 10;
const FORMULAS = /\$\$|\\[([]|(?:```|~~~).*(?:math|latex|&)/;
const LINE_HEIGHT = 23;

const countLines = (text: string) => text.match(/[^\n]+/g)?.length ?? 0;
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

const waiting = new Set<() => void>();
let frame: number | undefined;

function drawNext(): void {
  // The last one first: whoever reads a long answer from its end sees that at once.
  const next = [...waiting].at(-1);
  frame = next && requestAnimationFrame(drawNext);
  if (!next) return;
  waiting.delete(next);
  startTransition(next);
}

/** Drawn when its turn comes, and from then on laid out only near the view. */
export function LaterChapter({ text, children }: { text: string; children: ReactNode }) {
  const [isDrawn, setDrawn] = useState(false);
  const [height] = useState(() => countLines(text) * LINE_HEIGHT);
  useEffect(() => {
    const draw = () => setDrawn(true);
    waiting.add(draw);
    frame ??= requestAnimationFrame(drawNext);
    return () => void waiting.delete(draw);
  }, []);
  return (
    <div style={isDrawn ? { contentVisibility: 'auto', containIntrinsicHeight: `auto ${height}px` } : { height }}>
      {isDrawn && children}
    </div>
  );
}
