import { readFile, stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import { createLogger } from '@zorva-agent/shared/utils';
import type { SchemeReply, Size } from '@zorva-agent/shell';

// Decodes pictures. Many cameras store a picture on its side and add a note that says how to turn it. This module
// follows the note, and returns the sizes of the turned picture.

const log = createLogger('main');

/** The types of files that this module can decode. It cannot decode documents, and no BMP, ICO and HEIC pictures. */
const EXTENSIONS = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.tiff', '.tif', '.svg'];

const THUMBNAIL_SIZE = 64;
const MAX_CACHE_ENTRIES = 200;

/** The thumbnails that were created last, by the path of the picture. */
const thumbnails = new Map<string, { mtime: number; data: Buffer }>();

export type Encoding = { format: 'png' } | { format: 'jpeg'; quality: number };

/** Returns the size of a picture. Reads only its header. Fails if the bytes are not a picture. */
export async function measurePicture(bytes: Uint8Array): Promise<Size> {
  const { autoOrient } = await (await open(bytes)).metadata();
  return autoOrient;
}

/** Scales the picture to exactly the given size, even if this changes its proportions. */
export async function resizePicture(bytes: Uint8Array, { width, height }: Size, encoding: Encoding): Promise<Buffer> {
  const resized = (await open(bytes)).resize(Math.max(width, 1), Math.max(height, 1), { fit: 'fill' });
  if (encoding.format === 'png') return resized.png().toBuffer();
  // JPEG has no transparency. Without this background, transparent parts would become black, and black text on them
  // would disappear.
  return resized.flatten({ background: 'white' }).jpeg({ quality: encoding.quality }).toBuffer();
}

/** Returns the picture as a PNG whose sides are not longer than `edge`. Fails if the picture is damaged. */
export async function shrinkPicture(bytes: Uint8Array, edge: number): Promise<Buffer> {
  return (await open(bytes)).resize(edge, edge, { fit: 'inside', withoutEnlargement: true }).png().toBuffer();
}

/** Returns the thumbnail of a picture for a page. The address is `thumbnail://thumb/` and the picture's encoded path. */
export async function serveThumbnail(url: string): Promise<SchemeReply> {
  try {
    const path = decodeURIComponent(new URL(url).pathname.slice(1));
    if (!isAbsolute(path)) return { status: 400 };
    const body = await findThumbnail(path);
    if (!body) return { status: 404 };
    return { status: 200, headers: { 'Content-Type': 'image/png', 'Cache-Control': 'max-age=3600' }, body };
  } catch (error) {
    log.error('Thumbnail protocol error:', error);
    return { status: 500 };
  }
}

async function findThumbnail(path: string): Promise<Buffer | null> {
  if (!EXTENSIONS.includes(extname(path).toLowerCase())) return null;
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) return null;
  const known = thumbnails.get(path);
  if (known?.mtime === file.mtimeMs) return known.data;
  // If this fails, the page shows an icon for the type of the file.
  const data = await generateThumbnail(path).catch(() => null);
  if (!data) return null;
  thumbnails.delete(path);
  thumbnails.set(path, { mtime: file.mtimeMs, data });
  for (const oldest of [...thumbnails.keys()].slice(0, -MAX_CACHE_ENTRIES)) thumbnails.delete(oldest);
  return data;
}

async function generateThumbnail(path: string): Promise<Buffer> {
  return (await open(await readFile(path))).resize(THUMBNAIL_SIZE, THUMBNAIL_SIZE).png().toBuffer();
}

async function open(bytes: Uint8Array) {
  const { default: sharp } = await import('sharp'); // loaded late, because it takes a tenth of a second
  // Fails only at errors and not at warnings, because the decoder warns about many undamaged photographs.
  return sharp(bytes, { failOn: 'error' }).autoOrient();
}
