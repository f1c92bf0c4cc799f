// Limits for what works on a whole text. Each of its blocks then has a budget of its own (`parse-budget.ts`).
import { parseMarkdownIntoBlocks } from 'streamdown/core';

/** Quotes or lists this deep keep the parser busy for seconds before they overflow its stack. */
const NESTED_TOO_DEEPLY = /^(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){100}/m;

/** Drawing the smallest block costs about as much as this many characters. */
const CHARACTERS_PER_BLOCK = 50;
const BLOCKS_FOR_ANY_TEXT = 1000;
const MOST_MARKS_TO_REPAIR = 3000;

export function isTooHardToParse(text: string): boolean {
  if (NESTED_TOO_DEEPLY.test(text)) return true;
  const mostBlocks = BLOCKS_FOR_ANY_TEXT + text.length / CHARACTERS_PER_BLOCK;
  return text.split(/[\r\n]/).length > mostBlocks && parseMarkdownIntoBlocks(text).length > mostBlocks;
}

/** Closing what is half written looks through the text once for each mark, at every update. */
export const isCheapToRepair = (text: string): boolean =>
  text.length < MOST_MARKS_TO_REPAIR || (text.match(/[*_~[\]`$<]/g)?.length ?? 0) < MOST_MARKS_TO_REPAIR;

const LONGEST_FORMULA = 4000;
/** A few macros that call each other make millions of signs, and so does a number of columns. */
const MULTIPLIES =
  /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)(?![a-z])|\{align(?:ed)?at\*?\}(?!\{\d\})/i;

export const isTooHardToTypeset = (formula: string): boolean =>
  formula.length > LONGEST_FORMULA || MULTIPLIES.test(formula);
