/*
 * Serves files from memory through a mocked `readFileBinary` and checks that the parts are joined
 * again without loss.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { readBytes, readText } from './read-file.ts';

const PART = 2 ** 20;
afterEach(() => vi.unstubAllGlobals());

function serve(file: Uint8Array) {
  const read = vi.fn(async (_: string, { from, length }: { from: number; length: number }) =>
    file.slice(from, from + length),
  );
  vi.stubGlobal('desktopAPI', { readFileBinary: read });
  return read;
}

// Only an answer shorter than a part shows the end, so a file of exactly one part takes a second,
// empty message.
it.each([
  [0, 1],
  [PART - 1, 1],
  [PART, 2],
  [2 * PART + 5, 3],
])('reads %i bytes in messages that hold up nobody', async (size, messages) => {
  const file = Uint8Array.from({ length: size }, (_, index) => index % 251);
  const read = serve(file);
  expect(Buffer.compare(await readBytes('a.csv'), file)).toBe(0);
  expect(read).toHaveBeenCalledTimes(messages);
});

it('joins a letter that two messages share', async () => {
  // The last letter takes two bytes in UTF-8: one ends the first part, the other begins the
  // second.
  const text = `${'a'.repeat(PART - 1)}ж`;
  serve(new TextEncoder().encode(text));
  expect((await readText('a.log')) === text).toBe(true);
});
