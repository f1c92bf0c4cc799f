/*
 * Pins which copy of a file's content goes out, and that a file with an absolute path keeps only
 * its path and name.
 */
import { expect, it } from 'vitest';
import { toDraftRef, withoutSecondCopy } from './drafts.ts';

it.each([
  ['its bytes, which other encodings need', { base64: 'aGk=', text: 'hi' }, { base64: 'aGk=' }],
  ['its text where that is all', { text: 'hi' }, { text: 'hi' }],
])('of an attached file goes out %s', (_, content, sent) => {
  const file = { type: 'text', path: 'a.md', name: 'a.md', mimeType: 'text/markdown', size: 2 } as const;
  // JSON leaves out a key whose value is undefined, so this compares what would be serialised.
  expect(JSON.parse(JSON.stringify(withoutSecondCopy({ ...file, ...content })))).toEqual({ ...file, ...sent });
});

it.each(['/home/a.md', 'C:\\a.md', '\\\\nas\\documents\\a.md'])('stores the file %s by its path', (path) => {
  const file = { type: 'text', path, name: 'a.md', mimeType: 'text/markdown', size: 2, text: 'hi' } as const;
  expect(toDraftRef(file)).toEqual({ path, name: 'a.md' });
});
