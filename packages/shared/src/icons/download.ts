/*
 * Fetches an image over HTTP and hands back its bytes with a file extension, or stores them in a
 * folder. The extension comes from the content type if that is known, else from the URL's path,
 * else it is `.svg`. `downloadIcon` builds on `fetchIcon`, and both log a failure and return
 * undefined, so a caller has nothing to catch.
 */
import { join, extname } from 'node:path';
import { debug } from '../utils/debug.ts';
import { imageTypesOf } from '../utils/content/file-types.ts';
import { atomicWriteFileSync } from '../utils/disk/files.ts';
import { ICON_EXTENSIONS } from './constants.ts';

/**
 * `Object.fromEntries` keeps the last extension for a repeated type, so the fixed entries must
 * follow the spread to win.
 */
const CONTENT_TYPE_TO_EXT: Readonly<Record<string, string>> = {
  ...Object.fromEntries(Object.entries(imageTypesOf(ICON_EXTENSIONS)).map(([extension, type]) => [type, extension])),
  // Of two endings for one type the usual one, and other names that servers give.
  'image/jpeg': '.jpg',
  'image/jpg': '.jpg',
  'image/vnd.microsoft.icon': '.ico',
};

/**
 * The signal covers reading the body too, not just the wait for the headers.
 */
const TIMEOUT_MS = 30_000;
const MAX_ICON_BYTES = 10 * 1024 * 1024;

export interface FetchedIcon {
  extension: string;
  bytes: Buffer;
}

/** Undefined when anything fails. */
export async function fetchIcon(iconUrl: string, context = 'Icon'): Promise<FetchedIcon | undefined> {
  debug(`[${context}] Downloading icon from:`, iconUrl);
  try {
    const response = await fetch(iconUrl, {
      headers: { 'User-Agent': 'Velto-Agent/1.0' },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (!response.ok) {
      debug(`[${context}] Icon download failed:`, response.status, response.statusText);
      // An unread body can hold on to its connection, so it is cancelled before leaving.
      await response.body?.cancel();
      return undefined;
    }
    const extension = chooseExtension(response.headers.get('content-type'), iconUrl, context);
    return { extension, bytes: await readBody(response) };
  } catch (error) {
    debug(`[${context}] Icon download error:`, error);
    return undefined;
  }
}

/** Stores the image as `<filenameBase><extension>` in the folder; undefined when anything fails. */
export async function downloadIcon(
  targetDir: string,
  iconUrl: string,
  context = 'Icon',
  filenameBase = 'icon',
): Promise<string | undefined> {
  const icon = await fetchIcon(iconUrl, context);
  if (!icon) return undefined;
  const path = join(targetDir, filenameBase + icon.extension);
  try {
    atomicWriteFileSync(path, icon.bytes);
    debug(`[${context}] Icon downloaded successfully:`, path);
    return path;
  } catch (error) {
    debug(`[${context}] Icon could not be stored:`, error);
    return undefined;
  }
}

function chooseExtension(contentType: string | null, iconUrl: string, context: string): string {
  // "image/png; charset=binary" becomes "image/png"; a missing header becomes an empty text.
  const type = contentType?.split(';')[0]?.trim().toLowerCase() ?? '';
  // `Object.hasOwn` keeps a header like "constructor" from matching an inherited property.
  if (Object.hasOwn(CONTENT_TYPE_TO_EXT, type)) return CONTENT_TYPE_TO_EXT[type]!;
  // The pathname has no query, so "/logo.ICO?v=2" gives ".ico".
  const fromUrl = extname(new URL(iconUrl).pathname).toLowerCase();
  if ((ICON_EXTENSIONS as readonly string[]).includes(fromUrl)) return fromUrl;
  debug(`[${context}] Could not determine icon type, defaulting to .svg`);
  return '.svg';
}

/** A server that never stops sending must not fill the memory. */
async function readBody(response: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // A response without a body gives an empty buffer.
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    // Counted before the chunk is kept: exactly 10,485,760 bytes pass, one more throws.
    // `fetchIcon` catches the error and returns undefined.
    if (size > MAX_ICON_BYTES) throw new Error(`Icon is larger than ${MAX_ICON_BYTES} bytes`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
