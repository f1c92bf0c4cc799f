/*
 * Runs `splitText` on short texts with exact expected chunks, then on code blocks that have to be
 * cut.
 */
import { expect, it } from 'vitest';
import { splitText } from './split-text.ts';

it.each([
  ['abc\n\ndef', 5, ['abc', 'def']],
  ['a\n\nb c\nd e f', 8, ['a', 'b c', 'd e f']],
  ['abcdefghij', 4, ['abcd', 'efgh', 'ij']],
  ['ab cdefg', 3, ['ab', 'cde', 'fg']],
  ['abc😀d', 4, ['abc', '😀d']],
  ['      a', 3, ['a']],
])('cuts %j at %i', (text, limit, chunks) => expect(splitText(text, limit)).toEqual(chunks));

it.each([
  ['```ts', '```', '  call();\n\n'],
  ['````md', '````', '```\n  inner\n```\n'],
  ['```', '```', 'x'.repeat(300)],
])('keeps each piece of a block that opens with %j fenced, and all of its code', (opening, closing, line) => {
  const code = line.repeat(40).trimEnd();
  const chunks = splitText(`${opening}\n${code}\n${closing}`, 100);
  const pieces = chunks.map((chunk) => new RegExp(`^${opening}\n([^]*)\n${closing}$`).exec(chunk)![1]);
  // A cut between lines swallows one newline, which the join puts back; the row of 300 x's is cut
  // inside a line and loses nothing.
  expect(pieces.join(line.includes('\n') ? '\n' : '')).toBe(code);
  expect(chunks.filter(({ length }) => length > 100)).toEqual([]);
});

it('begins a block in the next chunk when none of its code fits', () => {
  // The opening fence ends at index 94, beyond the 91 left after the closing room, so the cut
  // moves back to the block's start.
  const [prose, block] = ['x'.repeat(90), '```\nfirst line\n```'];
  expect(splitText(`${prose}\n${block}\nAfter`, 100)).toEqual([prose, `${block}\nAfter`]);
});
