/*
 * Brings a picture within the limits for a model by weight and by dimensions. The bytes are
 * inspected first, and an unreadable picture ends in an error there. The validation then decides
 * between resizing to a known target with the processor and handing a picture that is merely too
 * heavy to the image service. Both ways give a new buffer or throw, while a picture that fits
 * comes back as the same Buffer object, so a caller can tell a change by identity.
 */
import { engineError } from '@velto/shared/i18n/say';
import { IMAGE_LIMITS, validateImageForClaudeAPI } from '@velto/shared/utils/disk/files';
import { messageOf } from '@velto/shared/utils/message-of';
import type { ImageProcessor, ImageSize, Logger } from '../../platform/types.ts';
import { inspectImageBuffer, resizeImageForAPI } from '../../services/image.ts';

const { MAX_RAW_SIZE, MAX_DIMENSION, JPEG_QUALITY_HIGH, JPEG_QUALITY_FALLBACK } = IMAGE_LIMITS;
const megabytes = (bytes: number) => `${(bytes / 1024 / 1024).toFixed(1)}MB`;

/** The picture as the model takes it: the very same bytes when nothing has to change. */
export async function fitImageForModel(
  bytes: Buffer,
  mimeType: string,
  processor: ImageProcessor,
  logger: Logger,
): Promise<Buffer> {
  const inspection = await inspectImageBuffer(bytes, processor);
  if (inspection.status === 'processor_unavailable') {
    logger.warn('Image processing unavailable while validating attachment:', inspection.error.message);
    // Width and height are unknown here, so weight alone decides whether the picture passes
    // unchanged.
    if (bytes.length <= MAX_RAW_SIZE) return bytes;
    throw new Error(
      'Image processing is unavailable, so oversized images cannot be validated or resized automatically. ' +
        'Please attach a smaller image.',
    );
  }
  if (inspection.status === 'invalid_image') {
    throw inspection.error ?? engineError('engine.picture.unreadable');
  }
  const { width, height } = inspection;
  const isPhoto = mimeType === 'image/jpeg';
  const check = validateImageForClaudeAPI(bytes.length, width, height);
  let result = bytes;
  // A suggested size leads here even without the dimension error; the error without a suggestion
  // falls back to fitMaxDimension.
  if (check.errorCode === 'dimension_exceeded' || check.suggestedSize) {
    const target = check.suggestedSize ?? fitMaxDimension({ width, height });
    logger.info(`Resizing image from ${width}x${height} to ${target.width}x${target.height}`);
    result = await resizeTo(bytes, { width, height }, target, isPhoto, processor, logger);
  } else if (bytes.length > MAX_RAW_SIZE) {
    // Providers count its base64, and once they have refused it they refuse every later message of the chat.
    logger.info(`Image is too large to be sent (${megabytes(bytes.length)}), will attempt resize`);
    result = await shrink(bytes, isPhoto);
  }
  if (result !== bytes) {
    const saved = Math.round((1 - result.length / bytes.length) * 100);
    logger.info(`Image resized: ${bytes.length} -> ${result.length} bytes (${saved}% reduction)`);
  }
  return result;
}

function fitMaxDimension({ width, height }: ImageSize): ImageSize {
  // The smaller ratio wins, so both sides fit and the proportions stay. With a limit of 1000,
  // 4000x3000 gives min(0.25, 0.33) = 0.25 and so 1000x750.
  const scale = Math.min(MAX_DIMENSION / width, MAX_DIMENSION / height);
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) };
}

async function shrink(bytes: Buffer, isPhoto: boolean): Promise<Buffer> {
  const resized = await resizeImageForAPI(bytes, { isPhoto });
  if (resized) return resized.buffer;
  throw engineError('engine.picture.tooLarge', { size: megabytes(bytes.length) });
}

async function resizeTo(
  bytes: Buffer,
  { width, height }: ImageSize,
  target: ImageSize,
  isPhoto: boolean,
  processor: ImageProcessor,
  logger: Logger,
): Promise<Buffer> {
  try {
    const format = isPhoto ? 'jpeg' : 'png';
    const resized = await processor.process(bytes, { resize: target, format, quality: JPEG_QUALITY_HIGH });
    if (resized.length <= MAX_RAW_SIZE) return resized;
    // The second pass starts from the resized picture and names no new size, so only format and
    // quality change. It is JPEG even when the first pass made a PNG.
    const smaller = await processor.process(resized, { format: 'jpeg', quality: JPEG_QUALITY_FALLBACK });
    if (smaller.length <= MAX_RAW_SIZE) return smaller;
    // Thrown inside the try on purpose of the flow: the catch below logs it and puts its text into
    // the final message as the reason.
    throw new Error(`Image still too large after resize (${megabytes(smaller.length)}). Please use a smaller image.`);
  } catch (error) {
    logger.error('Image resize failed:', error);
    const reason = messageOf(error);
    throw new Error(
      `Image too large (${width}x${height}) and automatic resize failed: ${reason}. ` +
        'Please manually resize it before attaching.',
      { cause: error },
    );
  }
}
