import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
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
const PIXELS = 'ff0000ff00ff00ff0000ffffffffffff';
const plain = () => Buffer.from(FILES['24 bits'], 'base64');

it.each(Object.entries(FILES))('reads %s', (_kind, file) => {
  const { data, raw } = unpackBitmap(Buffer.from(file, 'base64'));
  expect(raw).toEqual({ width: 2, height: 2, channels: 4 });
  expect(Buffer.from(data).toString('hex')).toBe(PIXELS);
});

it('believes no size that the file has no bytes for', () => {
  const file = plain();
  file.writeInt32LE(10_000, 22);
  expect(() => unpackBitmap(file)).toThrow('damaged');
  expect(() => unpackBitmap(plain(), 3)).toThrow('too many pixels');
});

it('makes previews of bitmaps, and of a PNG that is named as an icon', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bitmap-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const images = createImageProcessor();
  writeFileSync(join(folder, 'a.BMP'), plain());
  writeFileSync(join(folder, 'b.ico'), await images.process(join(folder, 'a.BMP')));
  expect(await images.getMetadata(await images.process(join(folder, 'b.ico')))).toEqual({ width: 2, height: 2 });
});
