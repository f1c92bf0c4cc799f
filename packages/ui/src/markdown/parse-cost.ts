/** Quotes or lists this deep keep the parser busy for seconds before they overflow its stack. */
const NESTED_TOO_DEEPLY = /^(?:[ \t]*(?:>|[-+*] |\d{1,9}[.)] )){100}/m;

/** One paragraph with so many marks takes up to a second, and one with ten times as many takes minutes. */
const MOST_MARKS = 2000;
/** An underscore inside a word marks nothing. */
const MARK = /[*~[\]]|(?<![a-z\d])_|_(?![a-z\d])/gi;
const FENCE = /^ {0,3}(`{3,}(?!.*`)|~{3,})/;
const ITEM = /^[\s>]*(?:[-+*]|\d{1,9}[.)]) /;
const TABLE_RULE = /^(?=.*\|)(?=.*-)[\s>|:-]+$/;
/** Short rows are filled up, so a small text can hold millions of cells. */
const MOST_CELLS_BEYOND_TEXT = 10_000;

/** Fenced code is given as blank lines. */
function* proseLines(text: string): Generator<string> {
  let fence: string | undefined;
  for (const line of text.split('\n')) {
    const found = FENCE.exec(line)?.[1];
    const isCode = Boolean(fence ?? found);
    if (!fence) fence = found;
    else if (found?.startsWith(fence)) fence = undefined;
    yield isCode ? '' : line;
  }
}

/** An estimate of whether parsing would stop the window. It tries each mark of a paragraph against the others. */
export function isTooHardToParse(text: string): boolean {
  if (NESTED_TOO_DEEPLY.test(text)) return true;
  if (text.length < MOST_MARKS) return false;
  let [pairs, marks, cells, columns] = [0, 0, 0, 0];
  for (const line of proseLines(text)) {
    const isNewBlock = !line.trim() || ITEM.test(line);
    if (isNewBlock) columns = 0;
    else if (columns === 0 && TABLE_RULE.test(line)) columns = line.split('|').length;
    if (isNewBlock || columns > 0) {
      pairs += marks ** 2;
      marks = 0;
    }
    marks += line.match(MARK)?.length ?? 0;
    cells += columns;
  }
  return pairs + marks ** 2 > MOST_MARKS ** 2 || cells > text.length + MOST_CELLS_BEYOND_TEXT;
}
