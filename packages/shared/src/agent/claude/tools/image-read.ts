/*
 * Looks at the size of an image before it is read, and either points the read to a smaller copy or
 * refuses it with a reason. No verdict means that the read is left as it is.
 */
import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { IMAGE_LIMITS } from '../../../utils/content/image-limits.ts';
import { expandPath } from '../../../utils/paths.ts';

export const IMAGE_READ_EXTENSIONS: ReadonlySet<string> = new Set([
  'png',
  'jpg',
  'jpeg',
  'gif',
  'webp',
  'bmp',
  'tiff',
  'tif',
]);

type ImageReadVerdict = { redirectTo: string } | { refuse: string };

interface ImageReadHost {
  onImageResize?: (filePath: string, maxSizeBytes: number) => Promise<string | null>;
  debug(message: string): void;
}

/** The API refuses large images, and with one in it every later message of the conversation fails. */
export async function checkImageRead(filePath: unknown, host: ImageReadHost): Promise<ImageReadVerdict | undefined> {
  if (typeof filePath !== 'string') return undefined;
  // The ending loses its dot and its capitals first: "Photo.PNG" gives "png". A name without an
  // ending gives an empty string, which is not in the set.
  if (!IMAGE_READ_EXTENSIONS.has(extname(filePath).slice(1).toLowerCase())) return undefined;
  try {
    const { size } = await stat(expandPath(filePath));
    // A file of exactly the limit still passes.
    if (size <= IMAGE_LIMITS.MAX_RAW_SIZE) return undefined;
    const megabytes = (size / 1048576).toFixed(1);
    host.debug(`Image ${filePath} is ${megabytes}MB, attempting resize...`);
    // A host without a resizer gives undefined and one that made no copy gives null; both lead to
    // the refusal below.
    const smaller = await host.onImageResize?.(filePath, IMAGE_LIMITS.MAX_RAW_SIZE);
    if (smaller) {
      host.debug(`Image resized, redirecting Read to: ${smaller}`);
      return { redirectTo: smaller };
    }
    return {
      refuse: `Image too large (${megabytes}MB). The API limit is 5MB base64 (~3.5MB raw). Use a smaller or compressed version.`,
    };
  } catch (error) {
    // The Read tool itself reports a missing file.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      host.debug(`Image size check failed for ${filePath}: ${String(error)}`);
    }
    return undefined;
  }
}
