/*
 * Makes a small PNG of a file, by the image processor for the usual picture formats and by macOS
 * Quick Look for what that can't give. A failure of either ends as null in `generateThumbnail`, so
 * callers needn't catch it.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { createImageProcessor } from '@velto/server-core/platform/image-processor';

export const THUMBNAIL_SIZE = 256;
/** A file of a few kilobytes can unpack to gigabytes. */
const MAX_PIXELS = 120_000_000;
const SYSTEM_TIMEOUT_MS = 10_000;

const IMAGE_EXTENSIONS = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'tiff', 'tif', 'ico', 'heic', 'heif']);
/**
 * These skip our decoder, so on other systems than macOS they give null.
 */
const OS_THUMBNAIL_EXTENSIONS = new Set(['pdf', 'svg', 'psd', 'ai']);
export const ALL_PREVIEWABLE: ReadonlySet<string> = new Set([...IMAGE_EXTENSIONS, ...OS_THUMBNAIL_EXTENSIONS]);

/** A PNG, or null. Our own decoder comes first, since the system's is slow on a file that it has not seen. */
export async function generateThumbnail(path: string, extension: string): Promise<Buffer | null> {
  const decoded = IMAGE_EXTENSIONS.has(extension) ? await decode(path).catch(() => null) : null;
  if (decoded || process.platform !== 'darwin') return decoded;
  return askQuickLook(path).catch(() => null);
}

function decode(path: string): Promise<Buffer> {
  const resize = { width: THUMBNAIL_SIZE, height: THUMBNAIL_SIZE };
  return createImageProcessor().process(path, { resize, maxPixels: MAX_PIXELS });
}

async function askQuickLook(path: string): Promise<Buffer> {
  // A folder for each call keeps apart files of the same name from different places.
  const folder = await mkdtemp(join(tmpdir(), 'velto-thumbnail-'));
  try {
    const words = ['-t', '-s', String(THUMBNAIL_SIZE), '-o', folder, path];
    await promisify(execFile)('/usr/bin/qlmanage', words, { timeout: SYSTEM_TIMEOUT_MS });
    // Quick Look appends its ending to the full name: "plan.pdf" becomes "plan.pdf.png". The
    // `await` matters, since without it `finally` would remove the folder before the file is read.
    return await readFile(join(folder, `${basename(path)}.png`));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
