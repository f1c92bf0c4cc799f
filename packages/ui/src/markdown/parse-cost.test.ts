import { expect, it } from 'vitest';
import { isTooHardToParse } from './parse-cost.ts';

const stars = (count: number) => '*a '.repeat(count) + 'b* '.repeat(count);
const table = (columns: number, row: string, rows: number) =>
  `${'| a '.repeat(columns)}|\n${'| - '.repeat(columns)}|\n${`${row}\n`.repeat(rows)}`;

it.each([
  ['emphasis within emphasis', stars(8000)],
  ['the same on many lines', '_a\n'.repeat(3000) + 'b_\n'.repeat(3000)],
  ['the same in many paragraphs', `${stars(600)}\n\n`.repeat(20)],
  ['the same after code', `\`\`\`\ncode\n\`\`\`\n${stars(8000)}`],
  ['pictures within pictures', `${'!['.repeat(3000)}a${'](b)'.repeat(3000)}`],
  ['a wide table of short rows', table(1500, '|x|', 300)],
  ['quotes within quotes', '> '.repeat(3000)],
])('leaves %s unparsed', (_, text) => expect(isTooHardToParse(text)).toBe(true));

it.each([
  ['a long list', '- **Name**: [a link](b) and _more_\n'.repeat(5000)],
  ['a long table', table(3, '| **a** | [b](c) | ~~d~~ |', 5000)],
  ['many paragraphs', 'Some **bold** and [linked](a) words.\n\n'.repeat(10_000)],
  ['code', `\`\`\`c\n${'a[i] = *b * c[j];\n'.repeat(5000)}\`\`\``],
  ['code that is still being written', `\`\`\`\n${stars(8000)}`],
  ['names with underscores', 'snake_case_name '.repeat(5000)],
])('parses %s', (_, text) => expect(isTooHardToParse(text)).toBe(false));
