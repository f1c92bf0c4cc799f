import { diffArrays } from 'diff';
import { LONGEST_PART } from '../../foreign/LongText.tsx';
import { isSlowToLayOut } from '../../foreign/slow-scripts.ts';

/** Finding the changes takes the square of their number, and each is then drawn in colours. */
const MOST_CHANGED_LINES = 1500;
/** Of all changed lines: one of a compressed file has millions of characters. */
const MOST_CHANGED_LENGTH = 300_000;

/** Beyond it, a browser can take seconds for one line wherever its letters come from several fonts. */
const LONGEST_LINE = 20_000;

function isTooLongToDraw(text: string): boolean {
  if (text.length > MOST_CHANGED_LENGTH) return true;
  const longest = text.split('\n').reduce((most, { length }) => Math.max(most, length), 0);
  return longest > LONGEST_LINE || (longest > LONGEST_PART && isSlowToLayOut(text));
}

const linesOf = (text: string) => (text === '' ? [] : text.replace(/\n$/, '').split('\n'));

/** Only for a change too large to compare or draw: all from its first line to its last, as it was and as it will be. */
export function coarseDiff(original: string, modified: string, drawsEveryLine = false): string | undefined {
  const [before, after] = [linesOf(original), linesOf(modified)];
  const isTooLong = drawsEveryLine && before.length > MOST_CHANGED_LINES;
  const parts = isTooLong ? undefined : diffArrays(before, after, { maxEditLength: MOST_CHANGED_LINES });
  const changed = parts?.flatMap(({ added, removed, value }) => (added || removed ? value : []));
  if (changed && !isTooLongToDraw(changed.join('\n'))) return undefined;
  let start = 0;
  while (start < before.length && before[start] === after[start]) start++;
  const [removed, added] = [before.slice(start), after.slice(start)];
  while (removed.length > 0 && removed.at(-1) === added.at(-1)) {
    removed.pop();
    added.pop();
  }
  return [...removed.map((line) => `- ${line}`), ...added.map((line) => `+ ${line}`)].join('\n');
}

/** Only for a ready-made patch that is too large to colour: its own text. */
export const coarsePatch = (patch: string): string | undefined =>
  linesOf(patch).length > MOST_CHANGED_LINES || isTooLongToDraw(patch) ? patch : undefined;
