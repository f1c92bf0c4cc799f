// Limits for what works on a whole text. Each of its blocks then has a budget of its own (`parse-budget.ts`).

/** Quotes or lists this deep keep the parser busy for seconds before they overflow its stack. */
const NESTED_TOO_DEEPLY = /^(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){100}/m;
const LONGEST_TEXT = 2_000_000;
/** Each can be a paragraph, and a window that holds a hundred thousand of them halts whenever it tidies its memory. */
const MOST_LINES = 50_000;

/** Those with something in them. A list of them all would have to be tidied away again. */
export function countLines(text: string): number {
  let count = 0;
  for (let start = 0, end = 0; end >= 0; start = end + 1) {
    end = text.indexOf('\n', start);
    if ((end < 0 ? text.length : end) > start) count++;
  }
  return count;
}

export const isTooHardToParse = (text: string): boolean =>
  text.length > LONGEST_TEXT || countLines(text) > MOST_LINES || NESTED_TOO_DEEPLY.test(text);

const MOST_MARKS_TO_REPAIR = 3000;

/** Closing what is half written looks through the text once for each mark, at every update. */
export const isCheapToRepair = (text: string): boolean =>
  text.length < MOST_MARKS_TO_REPAIR || (text.match(/[*_~[\]`$<]/g)?.length ?? 0) < MOST_MARKS_TO_REPAIR;

/** Each is a few elements of the page. */
const MOST_SIGNS = 6000;
const SIGNS_PER_BOX = 6;
const BOX = /[&^_]|\\(?:\\|[a-z]*(?:frac|sqrt|binom|over|under|box))/g;
/** A few macros that call each other make millions of signs, and so does a number of columns. */
const MULTIPLIES =
  /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)(?![a-z])|\{align(?:ed)?at\*?\}(?!\{\d\})/i;

export const isTooHardToTypeset = (formula: string): boolean =>
  formula.length + (formula.match(BOX)?.length ?? 0) * SIGNS_PER_BOX > MOST_SIGNS || MULTIPLIES.test(formula);
