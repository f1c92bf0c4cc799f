import { useEffect, useState, type ReactNode } from 'react';
import { drawApart } from './draw-apart.ts';

const AS_PICTURE = { longestEdge: 64, quickMs: 0 };

/** Rows by the hundred show the same few. Null for one that can't be drawn. */
const pictures = new Map<string, string | null>();
const drawing = new Map<string, Promise<void>>();

function draw(src: string): Promise<void> {
  const known = drawing.get(src);
  if (known) return known;
  const drawn = drawApart(src, AS_PICTURE).then((picture) => void pictures.set(src, picture ?? null));
  drawing.set(src, drawn);
  return drawn;
}

/** An icon that came with a message, as a data URL: the file of a skill or source, which anybody may have made. */
export function ForeignIcon({ src, className, fallback }: { src: string; className?: string; fallback: ReactNode }) {
  const [, redraw] = useState(0);
  useEffect(() => {
    if (!pictures.has(src)) void draw(src).then(() => redraw((count) => count + 1));
  }, [src]);
  const picture = pictures.get(src);
  return picture ? <img src={picture} alt="" className={className} /> : fallback;
}
