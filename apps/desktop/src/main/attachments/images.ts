import { reasonOf } from '@zorva-agent/core/utils';
import { IMAGE_LIMITS, validateImageForClaudeAPI } from '@zorva-agent/shared/attachments';
import { createLogger } from '@zorva-agent/shared/utils';
import type { Size } from '@zorva-agent/shell';
import { measurePicture, resizePicture, shrinkPicture } from '../pictures.ts';

const log = createLogger('ipc');

const PREVIEW_EDGE = 200;

/**
 * The types of pictures that a model can view. Other pictures are stored unchanged, because the agent's tools can still
 * read them.
 */
const SHOWN_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

/** Returns a small PNG of the picture, or undefined if it cannot be decoded. */
export async function makePreview(bytes: Uint8Array): Promise<Buffer | undefined> {
  try {
    return await shrinkPicture(bytes, PREVIEW_EDGE);
  } catch (error) {
    log.info('No thumbnail:', reasonOf(error));
    return undefined;
  }
}

/**
 * Returns a preview of the picture, and a smaller copy if the picture is larger than the model needs. Fails if the
 * model would refuse the picture. The picture must not be sent then, because it would stay in the conversation, and the
 * model would refuse every later message too.
 */
export async function prepareImage(bytes: Buffer, mimeType: string): Promise<{ preview?: Buffer; resized?: Buffer }> {
  const check = validateImageForClaudeAPI(bytes.length);
  if (!check.valid) throw new Error(check.error);
  const preview = await makePreview(bytes);
  if (!SHOWN_TYPES.includes(mimeType)) return { preview };
  if (!preview) throw new Error('画像が壊れているため、読み取れません。別の画像を選んでください。');
  const size = await measurePicture(bytes);
  const target = chooseSize(bytes.length, size);
  if (!target) return { preview };
  try {
    return { preview, resized: await resize(bytes, target, mimeType) };
  } catch (error) {
    throw new Error(
      `Image too large (${size.width}×${size.height}) and automatic resize failed: ${reasonOf(error)}. Please manually resize it before attaching.`,
    );
  }
}

function chooseSize(byteCount: number, { width, height }: Size): Size | null {
  const check = validateImageForClaudeAPI(byteCount, width, height);
  if (check.valid) return check.needsResize ? check.suggestedSize : null;
  const scaled = (edge: number) => Math.floor((edge * IMAGE_LIMITS.MAX_DIMENSION) / Math.max(width, height));
  return { width: scaled(width), height: scaled(height) };
}

async function resize(bytes: Buffer, size: Size, mimeType: string): Promise<Buffer> {
  const { MAX_SIZE, JPEG_QUALITY_HIGH, JPEG_QUALITY_FALLBACK } = IMAGE_LIMITS;
  const isPhoto = mimeType === 'image/jpeg';
  const best = await resizePicture(
    bytes,
    size,
    isPhoto ? { format: 'jpeg', quality: JPEG_QUALITY_HIGH } : { format: 'png' },
  );
  if (best.length <= MAX_SIZE) return best;
  const smaller = await resizePicture(bytes, size, { format: 'jpeg', quality: JPEG_QUALITY_FALLBACK });
  if (smaller.length <= MAX_SIZE) return smaller;
  const megabytes = (smaller.length / 1024 / 1024).toFixed(1);
  throw new Error(`Image still too large after resize (${megabytes}MB). Please use a smaller image.`);
}
