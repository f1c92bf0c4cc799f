// Limits for what works on a whole text. Each of its blocks then has a budget of its own (`parse-budget.ts`).

/** Quotes or lists this deep keep the parser busy for seconds before they overflow its stack. */
const NESTED_TOO_DEEPLY = /^(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){100}/m;
const LONGEST_TEXT = 2_000_000;

/** Between two blanks a browser sorts the directions of all letters again for each line. */
const ENDLESS_WORD = /\S{3000,}/g;
const RIGHT_TO_LEFT = /[\u0590-\u08ff\u202a-\u202e\u2066-\u2069\ufb1d-\ufefc]/;

const hasEndlessWord = (text: string): boolean =>
  text.match(ENDLESS_WORD)?.some((word) => RIGHT_TO_LEFT.test(word)) ?? false;

export const isTooHardToParse = (text: string): boolean =>
  text.length > LONGEST_TEXT || NESTED_TOO_DEEPLY.test(text) || hasEndlessWord(text);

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
