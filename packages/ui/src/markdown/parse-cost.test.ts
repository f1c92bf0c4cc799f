/*
 * Tries the limits for whole texts from both sides, with inputs beyond and within them.
 */
import { expect, it } from 'vitest';
import { isCheapToRepair, isTooHardToParse } from './parse-cost.ts';

it.each([
  ['quotes within quotes', '> '.repeat(3000), true],
  ['lists within lists, set apart by tabs', '-\t'.repeat(3000), true],
  ['more paragraphs than a window holds', 'a\n\n'.repeat(60_000), true],
  ['many paragraphs', 'Some **bold** and [linked](a) words, in a sentence.\n\n'.repeat(3000), false],
])('knows whether %s are too hard to parse', (_, text, isTooHard) => expect(isTooHardToParse(text)).toBe(isTooHard));

it('closes what is half written, except among thousands of marks', () => {
  // Both exceed 3000 characters, so marks are counted: 500 × 4 = 2000 pass, 5000 × 2 = 10,000
  // don't.
  expect(['Some **bold** words. '.repeat(500), '~~a'.repeat(5000)].map(isCheapToRepair)).toEqual([true, false]);
});
