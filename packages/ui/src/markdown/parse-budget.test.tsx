/*
 * Renders whole texts through `Markdown` and looks at the resulting elements. Texts that cost too
 * much must come out as source within a `pre`, while ordinary ones, even long ones, must keep
 * their formatting. A change to the limits in `parse-budget.ts` has to satisfy both groups.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { Markdown } from './Markdown.tsx';

afterEach(cleanup);

/**
 * All openers come before all closers, so the pairs nest: `stars(2)` is `*a *a b* b* `.
 */
const stars = (count: number) => '*a '.repeat(count) + 'b* '.repeat(count);
/**
 * Rows may have fewer cells than the header. `table(1500, '|x|', 300)` is short as text, but
 * filled up it has some 450,000 cells, which at 50 steps each far exceed the 3,000,000 allowed.
 */
const table = (columns: number, row: string, rows: number) =>
  `${'| a '.repeat(columns)}|\n${'| - '.repeat(columns)}|\n${`${row}\n`.repeat(rows)}`;
const draw = (text: string) => render(<Markdown>{text}</Markdown>).container;

it.each([
  ['emphasis within emphasis', stars(990)],
  ['the same after a fence that is none', `<div>\n\`\`\`\n</div>\n\n${stars(5500)}`],
  ['the same on lines that only look like items', `a\n${'2. _a\n'.repeat(900)}${'2. b_\n'.repeat(900)}`],
  ['pictures within pictures', `${'!['.repeat(3000)}a${'](b)'.repeat(3000)}`],
  ['brackets that close nothing', ']'.repeat(11_000)],
  ['an address that is read again and again', `www.a.example/${')'.repeat(20_000)}a`],
  ['quotes and lists that open and end on every line', `${'> - '.repeat(12)}*a*\nb\n`.repeat(200)],
  ['a wide table of short rows', table(1500, '|x|', 300)],
  ['one long address used often', `${'[a]\n\n'.repeat(900)}[a]: ${'b'.repeat(20_000)}`],
  ['a formula that multiplies itself', '```math title\n\\def\\a#1{#1#1#1}\\a{\\a{\\a{x}}}\n```'],
  ['matrices that add up', `- \`\`\`math\n  ${'a&'.repeat(300)}\n  \`\`\`\n`.repeat(9)],
  ['a list of more items than a window holds', '- a\n'.repeat(7000)],
  ['a table of more cells than a window holds', table(4, '|a|b|c|d|', 2500)],
])('shows %s as its source', (_, text) => {
  const drawn = draw(text);
  expect(drawn.querySelector('em, img, a, table, .katex')).toBeNull();
  // The last line shows that the source wasn't cut short. Only the first `pre` is searched, so a
  // text has to fail as one block.
  expect(drawn.querySelector('pre')?.textContent).toContain(text.trim().split('\n').at(-1));
});

it('draws the blocks around a dear one', () => {
  const drawn = draw(`**Before**\n\n${stars(990)}\n\n**After**`);
  expect([...drawn.querySelectorAll('strong')].map((node) => node.textContent)).toEqual(['Before', 'After']);
});

it.each([
  ['a long list', '- **Name**: [a link](b) and _more_\n'.repeat(300), 'li', 300],
  ['a quoted list', '> 1. A point with a few words\n'.repeat(300), 'li', 300],
  ['a long table', table(3, '| **a** | [b](c) | ~~d~~ |', 100), 'del', 100],
  ['a paragraph full of marks', '**Name**: a value, [a link](b)\n'.repeat(100), 'strong', 100],
  ['code within a list', `1. Run\n   \`\`\`c\n${'   a[i] = *b * c[j];\n'.repeat(900)}   \`\`\``, 'li pre', 1],
  ['names with underscores', 'snake_case_name '.repeat(300), 'p', 1],
])('draws %s', (_, text, selector, count) => expect(draw(text).querySelectorAll(selector)).toHaveLength(count));
