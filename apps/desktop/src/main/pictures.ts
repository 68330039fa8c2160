import { readFile, stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import { createLogger } from '@zorva-agent/shared/utils';
import type { SchemeReply, Size } from '@zorva-agent/shell';

// All code that decodes pictures. Many cameras store a picture on its side, with a note that says how to turn it. All
// sizes here are those of the upright picture.

const log = createLogger('main');

/** The files that can be decoded here. Documents and BMP, ICO and HEIC pictures cannot. */
const EXTENSIONS = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.tiff', '.tif', '.svg'];

const THUMBNAIL_SIZE = 64;
const MAX_CACHE_ENTRIES = 200;

/** The thumbnails by path, the oldest first. */
const thumbnails = new Map<string, { mtime: number; data: Buffer }>();

export type Encoding = { format: 'png' } | { format: 'jpeg'; quality: number };

/** Reads only the header. Fails if the bytes are no picture. */
export async function measurePicture(bytes: Uint8Array): Promise<Size> {
  const { autoOrient } = await (await open(bytes)).metadata();
  return autoOrient;
}

/** Changes the picture to exactly the given size. */
export async function resizePicture(bytes: Uint8Array, { width, height }: Size, encoding: Encoding): Promise<Buffer> {
  const resized = (await open(bytes)).resize(Math.max(width, 1), Math.max(height, 1), { fit: 'fill' });
  if (encoding.format === 'png') return resized.png().toBuffer();
  // Without a background, transparent parts would turn black, and black writing on them would disappear.
  return resized.flatten({ background: 'white' }).jpeg({ quality: encoding.quality }).toBuffer();
}

/** A PNG with no side longer than `edge`. Fails for a damaged picture. */
export async function shrinkPicture(bytes: Uint8Array, edge: number): Promise<Buffer> {
  return (await open(bytes)).resize(edge, edge, { fit: 'inside', withoutEnlargement: true }).png().toBuffer();
}

/** Answers a page's request for `thumbnail://thumb/<absolute path as one URI component>`. */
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
  const data = await generateThumbnail(path).catch(() => null); // the page goes on showing the file's icon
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
  // Only errors count, because the decoder warns about many undamaged photographs.
  return sharp(bytes, { failOn: 'error' }).autoOrient();
}
