/*
 * Checks that bitmaps and icons in several encodings unpack to the same four pixels, and that the
 * image processor accepts such files, refuses drawings and limits how many pictures it unpacks at
 * once. Further cases come from overwriting header fields of a sample or putting other pixel bytes
 * behind its header. The first tests call the unpacking directly, the later ones go through the
 * processor and the image library.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { unpackBitmap } from './bitmap.ts';
import { createImageProcessor } from './image-processor.ts';

/** Two by two pixels, red and green above blue and white, as a drawing program writes them. */
const FILES = {
  '24 bits': 'Qk1GAAAAAAAAADYAAAAoAAAAAgAAAAIAAAABABgAAAAAABAAAAAAAAAAAAAAAAAAAAAAAAAA/wAA////AAAAAP8A/wAAAA==',
  'a palette':
    'Qk1+AAAAAAAAAHYAAAAoAAAAAgAAAAIAAAABAAQAAAAAAAgAAAAAAAAAAAAAABAAAAAQAAAAAAD/AAD/AAD/AAAA////AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAACMAAAABAAAA',
  '32 bits with masks':
    'Qk2aAAAAAAAAAIoAAAB8AAAAAgAAAAIAAAABACAAAwAAABAAAAAAAAAAAAAAAAAAAAAAAAAAAAD/AAD/AAD/AAAAAAAA/0JHUnMAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAEAAAAAAAAAAAAAAAAAAAA/wAA//////8AAP//AP8A/w==',
  '16 bits with masks':
    'Qk2SAAAAAAAAAIoAAAB8AAAAAgAAAAIAAAABABAAAwAAAAgAAAAAAAAAAAAAAAAAAAAAAAAAAPgAAOAHAAAfAAAAAAAAAEJHUnMAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAEAAAAAAAAAAAAAAAAAAAAHwD//wD44Ac=',
  'an icon':
    'AAABAAEAAgIQAAEABAB4AAAAFgAAACgAAAACAAAABAAAAAEABAAAAAAACAAAAAAAAAAAAAAAEAAAABAAAAAAAP8AAP8AAP8AAAD///8AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAIwAAAAEAAAAAAAAAAAAAAA==',
};
/**
 * Four bytes a pixel, red, green, blue and opacity, in rows from the top: ff0000ff is the opaque
 * red at the upper left.
 */
const PIXELS = 'ff0000ff00ff00ff0000ffffffffffff';
const plain = () => Buffer.from(FILES['24 bits'], 'base64');

it.each(Object.entries(FILES))('reads %s', (_kind, file) => {
  const { data, raw } = unpackBitmap(Buffer.from(file, 'base64'));
  expect(raw).toEqual({ width: 2, height: 2, channels: 4 });
  expect(Buffer.from(data).toString('hex')).toBe(PIXELS);
});

/** The file with a palette, with other pixels. Its colours are red, green, blue and white. */
function compressed(compression: number, bits: number, pixels: Buffer): Buffer {
  const file = Buffer.from(FILES['a palette'], 'base64');
  // The file header takes 14 bytes, so the picture's own fields for bits and compression, at 14
  // and 16, lie at 28 and 30 here.
  file.writeUInt16LE(bits, 28);
  file.writeUInt32LE(compression, 30);
  return Buffer.concat([file.subarray(0, file.readUInt32LE(10)), pixels]);
}

// Rows are stored from the bottom, so blue and white (2 and 3) come first. In the second case 0003
// 020303 00 gives three pixels as they are and a filler byte, and the third falls outside the row
// of two; 0002 0100 then jumps one pixel to the right, which leaves the skipped one at 0, red.
it.each([
  ['bytes', 1, 8, '0102 0103 0000 0100 0101 0001'],
  ['bytes, with a jump and a row that is too long', 1, 8, '0003 020303 00 0000 0002 0100 0501 0001'],
  ['half bytes', 2, 4, '0223 0000 0003 0110 0001'],
])('reads runs of %s', (_kind, compression, bits, runs) => {
  const file = compressed(compression, bits, Buffer.from(runs.replaceAll(' ', ''), 'hex'));
  expect(Buffer.from(unpackBitmap(file).data).toString('hex')).toBe(PIXELS);
  // Three bytes less take away the end mark and the byte before it, so the input runs out while a
  // row is still open.
  expect(() => unpackBitmap(file.subarray(0, -3))).toThrow('damaged');
});

it('hands on the PNG that a bitmap wraps', () => {
  const png = Buffer.from('any PNG');
  expect(unpackBitmap(compressed(5, 0, png))).toEqual({ data: png });
});

it('believes no size that the file has no bytes for', () => {
  const file = plain();
  // The height stands at 22: 10,000 rows of 8 bytes are far more than the file holds.
  file.writeInt32LE(10_000, 22);
  expect(() => unpackBitmap(file)).toThrow('damaged');
  expect(() => unpackBitmap(plain(), 3)).toThrow('too many pixels');
});

it('keeps the small print of a large bitmap for whoever reads it', async () => {
  const [width, height] = [3000, 2];
  const file = Buffer.concat([plain().subarray(0, 54), Buffer.alloc(width * 3 * height, '000000ffffff', 'hex')]);
  file.writeInt32LE(width, 18);
  const images = createImageProcessor();
  expect(await images.getMetadata(await images.process(file))).toEqual({ width, height });
  // Here one pixel of three is taken before the library shrinks the rest, as 3000 / 1024 rounds up
  // to 3.
  const preview = await images.process(file, { resize: { width: 200, height: 200 } });
  expect(await images.getMetadata(preview)).toMatchObject({ width: 200 });
});

it('makes previews of bitmaps, and of a PNG that is named as an icon', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bitmap-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const images = createImageProcessor();
  writeFileSync(join(folder, 'a.BMP'), plain());
  writeFileSync(join(folder, 'b.ico'), await images.process(join(folder, 'a.BMP')));
  expect(await images.getMetadata(await images.process(join(folder, 'b.ico')))).toEqual({ width: 2, height: 2 });
});

it('unpacks no drawing, whatever its name, and leaves a thread for files', async () => {
  const images = createImageProcessor();
  const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  await expect(images.process(drawing)).rejects.toThrow('unsupported');
  const { default: sharp } = await import('sharp');
  let running = 0;
  const atOnce: number[] = [];
  const unpack = vi.spyOn(sharp.prototype, 'toBuffer').mockImplementation(async () => {
    atOnce.push(++running);
    await setImmediate();
    running--;
    return drawing;
  });
  onTestFinished(() => unpack.mockRestore());
  await Promise.all(Array.from({ length: 8 }, () => images.process(plain())));
  // Three start together; each later one takes over the place of one that has ended, so the count
  // drops to 2 and returns to 3.
  expect(atOnce).toEqual([1, 2, 3, 3, 3, 3, 3, 3]);
});
