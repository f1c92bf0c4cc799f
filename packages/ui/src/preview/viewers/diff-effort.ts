const MOST_COLOURED = 60_000;
const MOST_COMPARED_BY_WORD = 20_000;
/** A grammar can take the square of a line's length, which tells only beyond that of ordinary code. */
const ORDINARY_LINE = 160;
const MOST_SQUARED = 600_000;

const squaredLongLines = (text: string): number =>
  text.split('\n').reduce((sum, { length }) => (length > ORDINARY_LINE ? sum + length ** 2 : sum), 0);

/** The library colours all of both sides while the window waits: options that leave out what would take seconds. */
export function diffEffort(text: string) {
  const isColoured = text.length <= MOST_COLOURED && squaredLongLines(text) <= MOST_SQUARED;
  return {
    // A limit would also fold the rest of a longer line away, unread by whoever allows the change.
    tokenizeMaxLineLength: Infinity,
    ...(!isColoured && { tokenizeMaxLength: 0 }),
    ...(!isColoured && text.length > MOST_COMPARED_BY_WORD && { lineDiffType: 'none' as const }),
  };
}
