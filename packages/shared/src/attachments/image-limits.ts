const MIB = 1024 * 1024;

/** The maximum size of an image that the model's API accepts. */
export const MAX_IMAGE_SIZE = 5 * MIB;
export const MAX_IMAGE_DIMENSION = 8000;
/** The longer edge of a scaled image. More pixels cost tokens and time, but the model sees no more detail. */
export const OPTIMAL_IMAGE_EDGE = 1568;

export const IMAGE_LIMITS = {
  MAX_SIZE: MAX_IMAGE_SIZE,
  MAX_DIMENSION: MAX_IMAGE_DIMENSION,
  OPTIMAL_EDGE: OPTIMAL_IMAGE_EDGE,
  /** The quality of a photo that was scaled down. */
  JPEG_QUALITY_HIGH: 90,
  /** The quality for a second attempt, if the photo is too large with the first quality. */
  JPEG_QUALITY_FALLBACK: 75,
} as const;

type ImageCheck =
  | { valid: false; errorCode: 'size_exceeded' | 'dimension_exceeded'; error: string }
  | { valid: true; needsResize?: false }
  | { valid: true; needsResize: true; warning: string; suggestedSize: { width: number; height: number } };

export function validateImageForClaudeAPI(size: number, width?: number, height?: number): ImageCheck {
  if (size > MAX_IMAGE_SIZE) {
    const error = `Image too large (${(size / MIB).toFixed(1)}MB). Claude API limit is 5MB. Please resize or compress the image.`;
    return { valid: false, errorCode: 'size_exceeded', error };
  }
  if (!width || !height) return { valid: true };
  const longerEdge = Math.max(width, height);
  if (longerEdge > MAX_IMAGE_DIMENSION) {
    const error = `Image dimensions too large (${width}×${height}). Maximum is ${MAX_IMAGE_DIMENSION}×${MAX_IMAGE_DIMENSION} pixels.`;
    return { valid: false, errorCode: 'dimension_exceeded', error };
  }
  if (longerEdge <= OPTIMAL_IMAGE_EDGE) return { valid: true };
  const scaled = (edge: number) => Math.round((edge * OPTIMAL_IMAGE_EDGE) / longerEdge);
  return {
    valid: true,
    needsResize: true,
    warning: `Large image (${width}×${height}). Will be resized to optimize tokens and latency.`,
    suggestedSize: { width: scaled(width), height: scaled(height) },
  };
}
