import { readFile } from 'node:fs/promises';
import { unpackBitmap, type Unpacked } from './bitmap.ts';
import type { ImageProcessOptions, ImageProcessor } from './types.ts';

/** Loaded at the first picture: a server that never sees one saves the native library's memory and start time. */
const library = async () => (await import('sharp')).default;

/** The library knows neither bitmaps nor icons. Many files of that name hold a PNG, and pass as they are. */
async function readable(input: string | Uint8Array, maxPixels?: number): Promise<Unpacked<string | Uint8Array>> {
  if (typeof input !== 'string' || !/\.(bmp|ico)$/i.test(input)) return { data: input };
  return unpackBitmap(await readFile(input), maxPixels);
}

async function process(input: string | Uint8Array, options: ImageProcessOptions = {}): Promise<Buffer> {
  const sharp = await library();
  const { data, raw } = await readable(input, options.maxPixels);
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
    process,
    async getMetadata(bytes) {
      const sharp = await library();
      const metadata = await sharp(bytes)
        .metadata()
        .catch(() => null);
      const { width, height } = metadata?.autoOrient ?? {};
      return width && height ? { width, height } : null;
    },
  };
}
