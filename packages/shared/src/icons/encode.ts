/*
 * Turns an icon file into a data URL. `inspect` first settles whatever needs no resizing, and only
 * a raster image without a usable thumbnail goes on to `resize`. The result is stored beside the
 * icon and reused until the icon becomes newer. The sync and async encoders share all of these
 * steps and differ only in waiting for `resize`.
 */
import { readFileSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { imageTypesOf } from '../utils/content/file-types.ts';
import { atomicWriteFileSync } from '../utils/disk/files.ts';
import { ICON_EXTENSIONS, isEmoji } from './constants.ts';

/** Edge of a thumbnail in pixels. */
export const ICON_TARGET_SIZE = 32;
/**
 * 51,200 bytes. It limits files that are encoded whole, not the images given to `resize`.
 */
const MAX_FILE_SIZE = 50 * 1024;

const EXT_TO_MIME = imageTypesOf(ICON_EXTENSIONS);

type Bytes = Uint8Array;
type Resized = Bytes | null | undefined;

interface EncodeOptions {
  /** Makes a PNG that fits the given edge; nothing when it can't. */
  resize?: (image: Buffer, edge: number) => Resized;
}

interface EncodeAsyncOptions {
  resize?: (image: Buffer, edge: number) => Resized | Promise<Resized>;
}

/** Small enough to send to the windows: raster icons through a thumbnail, all others up to 50 KiB as they are. */
export function encodeIconToDataUrl(iconPath?: string | null, { resize }: EncodeOptions = {}): string | undefined {
  const icon = inspect(iconPath, Boolean(resize));
  if (typeof icon !== 'object') return icon;
  try {
    // `inspect` returns an object only if it was told that `resize` exists, so the assertion
    // holds.
    const thumb = resize!(readFileSync(icon.path), ICON_TARGET_SIZE);
    // No thumbnail means the whole file, if it is small enough; an error thrown by `resize` means
    // undefined.
    return thumb ? keepThumb(icon.path, thumb) : encodeWhole(icon);
  } catch {
    return undefined;
  }
}

export async function encodeIconToDataUrlAsync(
  iconPath?: string | null,
  { resize }: EncodeAsyncOptions = {},
): Promise<string | undefined> {
  const icon = inspect(iconPath, Boolean(resize));
  if (typeof icon !== 'object') return icon;
  try {
    const thumb = await resize!(readFileSync(icon.path), ICON_TARGET_SIZE);
    return thumb ? keepThumb(icon.path, thumb) : encodeWhole(icon);
  } catch {
    return undefined;
  }
}

export function getThumbPath(iconPath: string): string {
  // "/a/icon.png" gives "/a/icon.thumb.png".
  return `${iconPath.slice(0, iconPath.length - extname(iconPath).length)}.thumb.png`;
}

export function isThumbValid(iconPath: string, thumbPath: string): boolean {
  const thumb = modifiedAt(thumbPath);
  const icon = modifiedAt(iconPath);
  // Equal times count as valid, as both files may be written within one tick of the clock. If
  // either file is missing, the answer is false.
  return thumb !== undefined && icon !== undefined && thumb >= icon;
}

interface IconFile {
  path: string;
  mime: string;
}

/** A finished answer, or the file that a thumbnail is to be made of. */
function inspect(iconPath: string | null | undefined, canResize: boolean): string | undefined | IconFile {
  if (!iconPath) return undefined;
  // Must come before the extension check, which a data URL would not pass.
  if (iconPath.startsWith('data:')) return iconPath;
  const extension = extname(iconPath).toLowerCase();
  const mime = Object.hasOwn(EXT_TO_MIME, extension) ? EXT_TO_MIME[extension] : undefined;
  // The modification time serves here as the test that the file exists.
  if (!mime || isEmoji(iconPath) || modifiedAt(iconPath) === undefined) return undefined;
  const icon = { path: iconPath, mime };
  // An SVG scales by itself, so it is encoded whole even when `resize` is there.
  if (!canResize || extension === '.svg') return encodeWhole(icon);
  return readThumb(iconPath) ?? icon;
}

function encodeWhole({ path, mime }: IconFile): string | undefined {
  try {
    // The size is asked for first, so that a large file is never read.
    if (statSync(path).size > MAX_FILE_SIZE) return undefined;
    return toDataUrl(mime, readFileSync(path));
  } catch {
    return undefined;
  }
}

function readThumb(iconPath: string): string | undefined {
  const path = getThumbPath(iconPath);
  if (!isThumbValid(iconPath, path)) return undefined;
  return attempt(() => toDataUrl('image/png', readFileSync(path)));
}

/**
 * Written after the icon, the thumbnail normally gets the later time that `isThumbValid` asks for.
 */
function keepThumb(iconPath: string, thumb: Bytes): string {
  try {
    atomicWriteFileSync(getThumbPath(iconPath), thumb);
  } catch {
    // The folder may be read-only; the thumbnail is then made again next time.
  }
  return toDataUrl('image/png', thumb);
}

function toDataUrl(mime: string, bytes: Bytes): string {
  return `data:${mime};base64,${Buffer.from(bytes).toString('base64')}`;
}

function modifiedAt(path: string): number | undefined {
  return attempt(() => statSync(path).mtimeMs);
}
