import { existsSync } from 'node:fs';
import { extname, join } from 'node:path';
import { atomicWriteFile, debug, readBody } from '../utils/index.ts';

/** In the order in which they are looked for. */
export const ICON_EXTENSIONS = ['.svg', '.png', '.jpg', '.jpeg', '.ico', '.webp', '.gif'];

const CONTENT_TYPE_TO_EXT = new Map([
  ['image/svg+xml', '.svg'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/jpg', '.jpg'],
  ['image/x-icon', '.ico'],
  ['image/vnd.microsoft.icon', '.ico'],
  ['image/webp', '.webp'],
  ['image/gif', '.gif'],
]);

const TIME_LIMIT_MS = 30_000;
const SIZE_LIMIT = 5 * 1024 * 1024;

/** The icon file of that name, without extension, in a folder. */
export function findIconFile(folder: string, baseName = 'icon'): string | undefined {
  return ICON_EXTENSIONS.map((extension) => join(folder, baseName + extension)).find((file) => existsSync(file));
}

/** Puts the image in the folder. Answers the file, or null when that failed. */
export async function downloadIcon(
  folder: string,
  url: string,
  context = 'Icon',
  baseName = 'icon',
): Promise<string | null> {
  debug(`[${context}] Downloading icon from:`, url);
  try {
    const response = await fetch(url, {
      headers: { 'User-Agent': 'Zorva-Agent/1.0' },
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    });
    if (!response.ok) {
      debug(`[${context}] Icon download failed:`, response.status, response.statusText);
      await response.body?.cancel();
      return null;
    }
    let extension = extensionOf(response, url);
    if (!extension) {
      debug(`[${context}] Could not determine icon type, defaulting to .svg`);
      extension = '.svg';
    }
    const file = join(folder, baseName + extension);
    await atomicWriteFile(file, await readBody(response, SIZE_LIMIT));
    debug(`[${context}] Icon downloaded successfully:`, file);
    return file;
  } catch (error) {
    debug(`[${context}] Icon download error:`, error);
    return null;
  }
}

function extensionOf(response: Response, url: string): string | undefined {
  const contentType = response.headers.get('content-type')?.split(';')[0]?.trim() ?? '';
  const named = extname(new URL(url).pathname).toLowerCase();
  return (
    CONTENT_TYPE_TO_EXT.get(contentType) ??
    ICON_EXTENSIONS.find((extension) => extension === named)?.replace('.jpeg', '.jpg')
  );
}
