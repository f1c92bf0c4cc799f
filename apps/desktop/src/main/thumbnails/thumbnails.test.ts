/*
 * Drives `Thumbnails` through `serve` with real PNG files in a temporary folder and measures the
 * pictures that come back. The last test works on `DiskCache` alone.
 */
import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, it, vi } from 'vitest';
import { thumbnailUrl } from '../../shared/thumbnail-url.ts';
import { DiskCache } from './disk-cache.ts';
import { Thumbnails } from './thumbnail-protocol.ts';

const folder = mkdtempSync(join(tmpdir(), 'thumbnails-'));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/**
 * A folder can't be made beneath a file, here this test itself, so each write to the disk gives up
 * and each read finds nothing.
 */
const withoutDisk = () => new Thumbnails(new DiskCache(join(import.meta.filename, 'no-folder')), () => []);

/**
 * The file's time is set by hand, so that a repainted file can pass for unchanged.
 */
async function paint(name: string, width: number, height: number, time = 1000): Promise<string> {
  const path = join(folder, name);
  const picture = sharp({ create: { width, height, channels: 3, background: 'teal' } });
  writeFileSync(path, await picture.png().toBuffer());
  utimesSync(path, time, time);
  return path;
}

async function sizeOf(thumbnails: Thumbnails, path: string) {
  const answer = await thumbnails.serve(thumbnailUrl(path));
  if (!answer || 'status' in answer) return answer;
  const { width, height } = await sharp(answer.data).metadata();
  return [width, height];
}

// The longer side shrinks to 256: 300 by 200 becomes 256 by 170.67, rounded to 171. Smaller
// pictures aren't enlarged. "notes.txt" holds a real PNG, yet its extension rules it out.
it.each([
  ['wide #1?.png', [1000, 500], [256, 128]],
  ['upper.PNG', [300, 200], [256, 171]],
  ['small.png', [100, 50], [100, 50]],
  ['secret.png', [10, 10], null],
  ['notes.txt', [10, 10], null],
] as const)('%s of %j gives %j, also without a disk cache', async (name, [width, height], expected) => {
  expect(await sizeOf(withoutDisk(), await paint(name, width, height))).toEqual(expected);
});

// In order: a relative path, a file that doesn't exist, and a broken percent sequence that makes
// `decodeURIComponent` throw.
it.each([
  [thumbnailUrl('near/by.png'), { status: 400 }],
  [thumbnailUrl(join(folder, 'missing.png')), null],
  ['thumbnail://thumb/%E0%A4%A', { status: 500 }],
])('answers %s with %j', async (url, expected) => {
  expect(await withoutDisk().serve(url)).toEqual(expected);
});

it('keeps a picture over a restart, until its file has another time', async () => {
  const cache = join(folder, 'kept');
  const start = () => new Thumbnails(new DiskCache(cache), () => []);
  await sizeOf(start(), await paint('changing.png', 20, 10));
  // `serve` doesn't wait for the write to the disk, so the test does; the match also shows that no
  // ".tmp" file is left.
  await vi.waitFor(() => expect(readdirSync(cache)).toEqual([expect.stringMatching(/\.png$/)]));
  const second = start();
  // The second instance has an empty memory and the file is 30 wide by now, so a width of 20 must
  // come from the disk. The time 2000 then makes another key, and the picture is made anew.
  expect(await sizeOf(second, await paint('changing.png', 30, 10))).toEqual([20, 10]);
  expect(await sizeOf(second, await paint('changing.png', 30, 10, 2000))).toEqual([30, 10]);
});

it('trims its folder at the hundredth write', async () => {
  const cache = join(folder, 'trimmed');
  const disk = new DiskCache(cache, 40);
  // The write of index 99 is the hundredth; it prunes before it resolves, so the folder can be
  // counted right after the loop.
  for (let index = 0; index < 100; index++) await disk.write(String(index), Buffer.from('picture'));
  expect(readdirSync(cache)).toHaveLength(40);
});
