import { startTransition, useEffect, useRef, useState } from 'react';

/** Up to here a block is parsed faster than its text arrives. */
const SMALL_BLOCK = 3000;
const CHARACTERS_PER_MS = 150;
const LONGEST_PAUSE_MS = 400;

function openBlockLength(text: string): number {
  const isInCode = text.split('```').length % 2 === 0;
  return text.length - text.lastIndexOf(isInCode ? '```' : '\n\n');
}

/** The block that is being written is parsed whole at each update, so the larger it is, the less often. */
export function usePacedText(text: string, isStreaming = false): string {
  const [shown, setShown] = useState(text);
  const shownAt = useRef(0);
  const length = isStreaming ? openBlockLength(text) : 0;
  const isPaced = length > SMALL_BLOCK;
  if (!isPaced && shown !== text) setShown(text);
  useEffect(() => {
    if (!isPaced) return undefined;
    const due = shownAt.current + Math.min(length / CHARACTERS_PER_MS, LONGEST_PAUSE_MS);
    const timer = setTimeout(() => {
      shownAt.current = performance.now();
      // So that the window can draw and take keys between two pieces of the work.
      startTransition(() => setShown(text));
    }, due - performance.now());
    return () => clearTimeout(timer);
  }, [text, length, isPaced]);
  return isPaced ? shown : text;
}
