// Limits for what works on a whole text. Each of its blocks then has a budget of its own (`parse-budget.ts`).
import { parseMarkdownIntoBlocks } from 'streamdown/core';

/** Quotes or lists this deep keep the parser busy for seconds before they overflow its stack. */
const NESTED_TOO_DEEPLY = /^(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){100}/m;

/** Drawing the smallest block costs about as much as this many characters. */
const CHARACTERS_PER_BLOCK = 50;
const BLOCKS_FOR_ANY_TEXT = 1000;
const MOST_MARKS_TO_REPAIR = 3000;

/** Each makes an element of the page, or half of one. */
const MARK = /[\]|<]|[*_~`]+|:\/\/|^[ \t>]*(?:[-+*]|\d+[.)])[ \t]|(?:\\| {2})$/gm;
const MOST_MARKS = 12_000;
const FENCE = /^(?:```[^`\n]*|~~~.*)\n/;

const countMarks = (text: string): number => text.match(MARK)?.length ?? 0;

export function isTooHardToParse(text: string): boolean {
  if (NESTED_TOO_DEEPLY.test(text)) return true;
  const mostBlocks = BLOCKS_FOR_ANY_TEXT + text.length / CHARACTERS_PER_BLOCK;
  const hasManyLines = text.split(/[\r\n]/).length > mostBlocks;
  const hasManyMarks = countMarks(text) > MOST_MARKS;
  if (!hasManyLines && !hasManyMarks) return false;
  const blocks = parseMarkdownIntoBlocks(text);
  // In code they are only characters.
  const isMarked = () => countMarks(blocks.filter((block) => !FENCE.test(block)).join('\n')) > MOST_MARKS;
  return blocks.length > mostBlocks || (hasManyMarks && isMarked());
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

/** Each is a few elements of the page. Two hundred ordinary formulas with their words stay below this. */
const MOST_SIGNS = 15_000;
const SIGNS_PER_BOX = 6;
const MAY_HOLD_FORMULAS = /\$|\\[([]|math|latex|&#/;

function countSigns(text: string): number {
  const signs = text.match(/[a-z]{1,5}|\S/gi)?.length ?? 0;
  const boxes = text.match(/[&^_]|\\(?:\\|[a-z]*(?:frac|sqrt|binom|over|under|box))/g)?.length ?? 0;
  return signs + boxes * SIGNS_PER_BOX;
}

/** Formulas that each pass still add up, since those of one text are all typeset at once. */
export function hasTooManyFormulas(text: string): boolean {
  if (!MAY_HOLD_FORMULAS.test(text) || countSigns(text) <= MOST_SIGNS) return false;
  const blocks = parseMarkdownIntoBlocks(text).filter((block) => MAY_HOLD_FORMULAS.test(block));
  return countSigns(blocks.join('\n')) > MOST_SIGNS;
}
