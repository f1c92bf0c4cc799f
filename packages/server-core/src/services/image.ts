/*
 * Turns pictures into what a model can be shown, and measures or shrinks them for other uses. The
 * host hands over one processor at its start, which the module keeps for all later calls. A
 * picture for the model is first inspected, then scaled to the edge limit and encoded in one
 * format after another until the result is small enough. Unreadable pictures mostly end in null or
 * in the original bytes, so callers have to check what they get.
 */
import { kindOfPicture } from '@velto/shared/agent/backend/picture-kind';
import { IMAGE_LIMITS } from '@velto/shared/utils/disk/files';
import { isHeic } from '../platform/heic.ts';
import type { ImageProcessor, ImageProcessOptions, ImageSize } from '../platform/types.ts';

export type ImageInspection =
  | ({ status: 'ok' } & ImageSize)
  | { status: 'processor_unavailable'; error: Error }
  | { status: 'invalid_image'; error?: Error };

/**
 * Width and height are those of the encoded picture, not of the one handed in.
 */
export interface ResizedImage extends ImageSize {
  buffer: Buffer;
  format: 'jpeg' | 'png';
}

let installed: ImageProcessor | undefined;

/** Called by the host at its start. */
export function setImageProcessor(processor: ImageProcessor): void {
  installed = processor;
}

function processorOrThrow(): ImageProcessor {
  if (!installed) throw new Error('setImageProcessor() must be called before images are processed');
  return installed;
}

const toError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)));
/**
 * Both patterns must match, so that another missing module is not taken for a missing picture
 * library.
 */
const isLibraryMissing = ({ message }: Error) =>
  /cannot find (package|module)/i.test(message) && /sharp/i.test(message);

/** Some formats give no size before they are encoded anew. */
export async function inspectImageBuffer(buffer: Uint8Array, processor: ImageProcessor): Promise<ImageInspection> {
  // These are functions, so the costly encoding as PNG runs only after the plain bytes gave no
  // size.
  const attempts = [async () => buffer, () => processor.process(buffer, { format: 'png' })];
  let lastError: Error | undefined;
  for (const read of attempts) {
    try {
      const size = await processor.getMetadata(await read());
      if (size?.width && size.height) return { status: 'ok', width: size.width, height: size.height };
      // A read without an error but without a size clears the earlier error, so the result then
      // carries none.
      lastError = undefined;
    } catch (error) {
      lastError = toError(error);
      // Without the library the second attempt would fail alike, and the caller can tell this from
      // a bad picture.
      if (isLibraryMissing(lastError)) return { status: 'processor_unavailable', error: lastError };
    }
  }
  return { status: 'invalid_image', error: lastError };
}

/** Both edges scaled alike, so that the longer one is at most what the model makes use of. */
function fitForModel({ width, height }: ImageSize): ImageSize {
  const longest = Math.max(width, height);
  if (longest <= IMAGE_LIMITS.OPTIMAL_EDGE) return { width, height };
  // With a limit of 1000, a picture of 4000 by 3000 gets a scale of 0.25 and becomes 1000 by 750.
  const scale = IMAGE_LIMITS.OPTIMAL_EDGE / longest;
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

/** The picture as the model API accepts it, or null when it cannot be read or stays too large. */
export async function resizeImageForAPI(
  buffer: Uint8Array,
  { maxSizeBytes = IMAGE_LIMITS.MAX_RAW_SIZE as number, isPhoto = false } = {},
): Promise<ResizedImage | null> {
  const processor = processorOrThrow();
  const size = await inspectImageBuffer(buffer, processor);
  if (size.status !== 'ok') return null;
  const target = fitForModel(size);
  // Left undefined when the size already fits, so that the picture is only encoded anew.
  const resize = target.width === size.width && target.height === size.height ? undefined : target;
  const jpeg = (quality: number): ImageProcessOptions => ({ resize, format: 'jpeg', quality });
  // From the best quality to the smallest result. Photos skip PNG, which keeps every pixel and
  // makes them large.
  const encodings: ImageProcessOptions[] = [
    ...(isPhoto ? [] : [{ resize, format: 'png' as const }]),
    jpeg(IMAGE_LIMITS.JPEG_QUALITY_HIGH),
    jpeg(IMAGE_LIMITS.JPEG_QUALITY_FALLBACK),
  ];
  for (const options of encodings) {
    // Each try starts from the original bytes, so losses do not add up.
    const encoded = await processor.process(buffer, options);
    if (encoded.length <= maxSizeBytes) return { buffer: encoded, ...target, format: options.format ?? 'png' };
  }
  return null;
}

/** Models are shown four kinds of pictures as people see them, and would hear only the name of any other, such as AVIF. */
export async function toShownKind(bytes: Buffer): Promise<Buffer> {
  // Twelve bytes give exactly 16 base64 characters without padding.
  const kind = kindOfPicture(bytes.toString('base64', 0, 12));
  const metadata = kind && (await installed?.getMetadata(bytes).catch(() => null));
  // A known kind is encoded anew only if its metadata sets `isOtherwise`; with no processor or
  // unreadable metadata it stays as it is.
  if (kind && !metadata?.isOtherwise) return bytes;
  const isPhoto = kind === 'image/jpeg' || isHeic(bytes);
  const shown = await resizeImageForAPI(bytes, { isPhoto }).catch(() => null);
  return shown?.buffer ?? bytes;
}

export async function resizeIconBuffer(buffer: Uint8Array, targetSize: number): Promise<Buffer | null> {
  try {
    // A processor that was never set also ends in null here, since the call that throws stands
    // within the try.
    return await processorOrThrow().process(buffer, { resize: { width: targetSize, height: targetSize } });
  } catch {
    return null;
  }
}

export async function getImageSize(buffer: Uint8Array): Promise<ImageSize | null> {
  try {
    return await processorOrThrow().getMetadata(buffer);
  } catch {
    return null;
  }
}
