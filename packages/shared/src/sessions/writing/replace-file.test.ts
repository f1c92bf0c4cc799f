/*
 * Checks that joinLines loses no bytes when it cuts long lines, with characters of one to four
 * UTF-8 bytes.
 */
import { expect, test } from 'vitest';
import { joinLines } from './replace-file.ts';

test('lines of every length come out whole, though their pieces share one buffer', () => {
  const lines = [1, 20_000, 200_000].flatMap((length) =>
    ['a', 'é', '→', '🚀'].map((character) => character.repeat(length)),
  );
  // Copied at once, because the next piece overwrites the buffer.
  const pieces = Array.from(joinLines(lines), (piece) => Buffer.from(piece));
  expect(Buffer.concat(pieces).equals(Buffer.from(`${lines.join('\n')}\n`))).toBe(true);
  expect(pieces.length).toBeGreaterThan(lines.length);
});
