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
