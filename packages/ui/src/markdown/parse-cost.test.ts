import { expect, it } from 'vitest';
import { hasTooManyFormulas, isCheapToRepair, isTooHardToParse } from './parse-cost.ts';

it.each([
  ['quotes within quotes', '> '.repeat(3000)],
  ['lists within lists, set apart by tabs', '-\t'.repeat(3000)],
  ['nothing but tiny blocks', '# a\n'.repeat(5000)],
  ['a table of fifty thousand cells', `|a|b|\n|-|-|\n${'| one | two |\n'.repeat(25_000)}`],
  ['one paragraph of many lines', 'a\\\n'.repeat(15_000)],
  ['twenty thousand file names', '`src/index.ts` '.repeat(20_000)],
])('leaves %s unparsed', (_, text) => expect(isTooHardToParse(text)).toBe(true));

it.each([
  ['many paragraphs', 'Some **bold** and [linked](a) words, in a sentence.\n\n'.repeat(3000)],
  ['code of short lines', `\`\`\`\n${'1,\n'.repeat(20_000)}\`\`\``],
  ['code full of marks', `\`\`\`\n${'a[b] | c_d * e\n'.repeat(20_000)}\`\`\``],
])('parses %s', (_, text) => expect(isTooHardToParse(text)).toBe(false));

it('closes what is half written, except among thousands of marks', () => {
  expect(['Some **bold** words. '.repeat(500), '~~a'.repeat(5000)].map(isCheapToRepair)).toEqual([true, false]);
});

const exercise = String.raw`So $x_1$ follows from $$\frac{-b \pm \sqrt{b^2 - 4ac}}{2a}$$ as before.` + '\n\n';

it.each([
  ['many formulas', exercise.repeat(200), false],
  ['a formula in a very long text', exercise + 'Some words, in a sentence.\n\n'.repeat(9000), false],
  ['matrices that add up', `$$\n\\begin{matrix}${'a&'.repeat(300)}\\end{matrix}\n$$\n\n`.repeat(30), true],
])('counts the signs of %s', (_, text, isTooMany) => expect(hasTooManyFormulas(text)).toBe(isTooMany));
