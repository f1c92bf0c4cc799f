import { readFile } from 'node:fs/promises';
import { PREVIEW_EDGE, unpackBitmap, type Unpacked } from './bitmap.ts';
import { isHeic, unpackHeic } from './heic.ts';
import type { ImageProcessOptions, ImageProcessor } from './types.ts';

/** Loaded at the first picture: a server that never sees one saves the native library's memory and start time. */
async function library() {
  const { default: sharp } = await import('sharp');
  // A drawing under any name would be taken too, and a few lines of one can keep a thread busy for hours.
  sharp.block({ operation: ['VipsForeignLoadSvg'] });
  return sharp;
}

/** Of the process's four threads, which also read its files: some kinds of picture take minutes to unpack. */
const MOST_AT_ONCE = 3;
const waiting: (() => void)[] = [];
let running = 0;

async function inTurn<T>(work: () => Promise<T>): Promise<T> {
  if (running === MOST_AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve));
  else running++;
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running--;
  }
}

const SHARPEST_EDGE = 4096;

/** The library knows neither bitmaps, icons nor iPhone photos. Many files of that name hold a PNG, and pass as they are. */
async function readable(
  input: string | Uint8Array,
  { maxPixels, resize }: ImageProcessOptions,
): Promise<Unpacked<string | Uint8Array>> {
  // A model has to read the small print of a screenshot.
  const longestEdge = resize ? Math.max(PREVIEW_EDGE, 2 * resize.width, 2 * resize.height) : SHARPEST_EDGE;
  const isKnown = typeof input === 'string' && !/\.(bmp|ico|hei[cf])$/i.test(input);
  if (isKnown) return { data: input };
  const file = typeof input === 'string' ? await readFile(input) : Buffer.from(input);
  return isHeic(file) ? unpackHeic(file, maxPixels) : unpackBitmap(file, maxPixels, longestEdge);
}

async function process(input: string | Uint8Array, options: ImageProcessOptions = {}): Promise<Buffer> {
  const sharp = await library();
  const { data, raw } = await readable(input, options);
  // The orientation note is lost with the old encoding, so the picture itself is turned.
  let image = sharp(data, { raw, limitInputPixels: options.maxPixels ?? true }).autoOrient();
  if (options.resize) {
    const fit = options.fit ?? 'inside';
    image = image.resize({ ...options.resize, fit, withoutEnlargement: fit === 'inside' });
  }
  return options.format === 'jpeg'
    ? image
        .flatten({ background: '#ffffff' })
        .jpeg({ quality: options.quality ?? 90 })
        .toBuffer()
    : image.png().toBuffer();
}

export function createImageProcessor(): ImageProcessor {
  return {
    process: (input, options) => inTurn(() => process(input, options)),
    async getMetadata(bytes) {
      const sharp = await library();
      const metadata = await sharp(bytes)
        .metadata()
        .catch(() => null);
      const { width, height } = metadata?.autoOrient ?? {};
      const isOtherwise = (metadata?.orientation ?? 1) > 1 || metadata?.space === 'cmyk';
      return width && height ? { width, height, ...(isOtherwise && { isOtherwise }) } : null;
    },
  };
}
