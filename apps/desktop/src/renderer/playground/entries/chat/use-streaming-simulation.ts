/*
 * Reveals a given text in growing slices through chained timeouts, and starts again from nothing
 * when the text or the speed changes.
 */
import { useEffect, useState } from 'react';

const SPEEDS = {
  slow: { characters: 1, wait: 20, pause: 300 },
  normal: { characters: 2, wait: 10, pause: 150 },
  fast: { characters: 4, wait: 5, pause: 50 },
};
const START_MS = 100;
const PUNCTUATION = /[.!?,;:\n]/;
const NOT_BEGUN = { streamedText: '', isComplete: false };

export type Speed = keyof typeof SPEEDS;

/** A text that grows as a model would write it. */
export function useStreamingSimulation(fullText: string, speed: Speed = 'normal') {
  const [state, setState] = useState(NOT_BEGUN);
  useEffect(() => {
    const { characters, wait, pause } = SPEEDS[speed];
    const tick = (position: number) => {
      // Turns true one tick after the last character is out: with 3 characters at normal speed,
      // the ticks at 0 and 2 show them all, and the tick at 4 completes.
      const isComplete = position >= fullText.length;
      setState({ streamedText: fullText.slice(0, position + characters), isComplete });
      if (!isComplete)
        timer = setTimeout(tick, PUNCTUATION.test(fullText[position]!) ? pause : wait, position + characters);
    };
    let timer = setTimeout(tick, START_MS, 0);
    return () => {
      clearTimeout(timer);
      setState(NOT_BEGUN);
    };
  }, [fullText, speed]);
  return state;
}
