/*
 * Pins how long texts are cut, that custom ids survive a round trip, and how buttons fall into
 * rows.
 */
import { expect, it } from 'vitest';
import { buildButtonRows, chunkMessage, decodeCustomId, encodeCustomId } from './format.ts';

// The limit is 8. The emoji takes two UTF-16 units, so the last text is 9 long and is cut before
// it, at 7. A newline at index 1 is too early to cut at and stays in its chunk.
it.each([
  ['', ['']],
  ['12345678', ['12345678']],
  ['123456789', ['12345678', '9']],
  ['12345\n6789', ['12345', '6789']],
  ['1\n23456789', ['1\n234567', '89']],
  ['1234567😀', ['1234567', '😀']],
])('cuts %j', (text, chunks) => {
  expect(chunkMessage(text, 8)).toEqual(chunks);
});

it.each([undefined, '', 'a:b'])('carries the data %j in a custom id', (data) => {
  expect(decodeCustomId(encodeCustomId('plan:accept:1', data))).toEqual({ buttonId: 'plan:accept:1', data });
});

// "9:short" promises nine characters and holds five.
it.each(['', 'other', '9:short'])('does not read the custom id %j', (customId) => {
  expect(decodeCustomId(customId)).toBeUndefined();
});

it('lays out no more buttons than a message takes', () => {
  const rows = buildButtonRows(Array.from({ length: 27 }, (_, index) => ({ id: `${index}`, label: '' })));
  expect(rows.map(({ components }) => components.length)).toEqual([5, 5, 5, 5, 5]);
  expect(rows[0]!.components[0]).toMatchObject({ label: '·' });
});
