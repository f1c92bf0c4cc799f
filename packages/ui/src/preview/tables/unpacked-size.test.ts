/*
 * Checks that unpacksToMore goes by the bytes that really come out of an archive, even where its
 * headers state other sizes, and that bytes which are no archive count as nothing.
 */
import { utils, write } from '@e965/xlsx';
import { expect, it } from 'vitest';
import { unpacksToMore } from './unpacked-size.ts';

/**
 * A hundred cells of 30,000 characters make about 3 MB, between the two limits used below.
 */
const book = utils.book_new(utils.aoa_to_sheet([Array(100).fill('x'.repeat(30_000))]));
const packed = new Uint8Array(write(book, { type: 'array', compression: true }) as ArrayBuffer);

/** Says of each of its files that it is empty. */
function untrue(): Uint8Array<ArrayBuffer> {
  const copy = packed.slice();
  const view = new DataView(copy.buffer);
  // Stopping 30 bytes before the end keeps the four-byte writes below inside the buffer.
  for (let at = 0; at < copy.length - 30; at++) {
    const signature = view.getUint32(at, true);
    if (signature === 0x04_03_4b_50) view.setUint32(at + 22, 0, true);
    if (signature === 0x02_01_4b_50) view.setUint32(at + 24, 0, true);
  }
  return copy;
}

it.each([
  ['an archive', packed, 4_000_000, false],
  ['one that unpacks to more', packed, 2_000_000, true],
  ['one that states other sizes', untrue(), 2_000_000, true],
  ['no archive', new Uint8Array(100), 10, false],
])('counts what is in %s', async (_, bytes, most, isMore) => {
  expect(await unpacksToMore(most, bytes)).toBe(isMore);
});
