/**
 * Holds the limits for images and checks an image's size and dimensions against them. Too many
 * bytes or pixels make it invalid; an image that is merely larger than useful stays valid, but
 * comes with a warning and a smaller size to use.
 */
export const MAX_IMAGE_SIZE = 5 * 1024 * 1024;
export const MAX_IMAGE_DIMENSION = 8000;
export const OPTIMAL_IMAGE_EDGE = 1568;

/**
 * Base64 turns three bytes into four characters, so 3,932,160 raw bytes fill the 5,242,880
 * allowed.
 */
export const IMAGE_LIMITS = {
  MAX_SIZE: MAX_IMAGE_SIZE,
  /** The largest file whose base64 form still fits into `MAX_SIZE`. */
  MAX_RAW_SIZE: Math.floor((MAX_IMAGE_SIZE * 3) / 4),
  MAX_DIMENSION: MAX_IMAGE_DIMENSION,
  OPTIMAL_EDGE: OPTIMAL_IMAGE_EDGE,
  JPEG_QUALITY_HIGH: 90,
  JPEG_QUALITY_FALLBACK: 75,
} as const;

interface ImageCheck {
  valid: boolean;
  errorCode?: 'size_exceeded' | 'dimension_exceeded';
  error?: string;
  needsResize?: boolean;
  warning?: string;
  suggestedSize?: { width: number; height: number };
}

/** `size` in bytes; the dimensions are only checked when both are known. */
export function validateImageForClaudeAPI(size: number, width?: number, height?: number): ImageCheck {
  // An image of exactly the limit passes, as do edges of exactly 8000 pixels below.
  if (size > MAX_IMAGE_SIZE) {
    const megabytes = (size / 1024 / 1024).toFixed(1);
    return {
      valid: false,
      errorCode: 'size_exceeded',
      error: `Image too large (${megabytes}MB). Claude API limit is 5MB. Please resize or compress the image.`,
    };
  }
  if (width == null || height == null) return { valid: true };
  const longer = Math.max(width, height);
  if (longer > MAX_IMAGE_DIMENSION) {
    return {
      valid: false,
      errorCode: 'dimension_exceeded',
      error: `Image dimensions too large (${width}×${height}). Maximum is ${MAX_IMAGE_DIMENSION}×${MAX_IMAGE_DIMENSION} pixels.`,
    };
  }
  if (longer <= OPTIMAL_IMAGE_EDGE) return { valid: true };
  // Both edges shrink by the same factor, which keeps the proportions: 4000×3000 becomes
  // 1568×1176.
  const scale = (edge: number) => Math.round((edge * OPTIMAL_IMAGE_EDGE) / longer);
  return {
    valid: true,
    needsResize: true,
    warning: `Large image (${width}×${height}). Will be resized to optimize tokens and latency.`,
    suggestedSize: { width: scale(width), height: scale(height) },
  };
}
