import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { atomicWriteFile, createLogger, isRegularFile, joinRunning, readBody, removeLink } from '../utils/index.ts';
import { ICON_EXTENSIONS, isIconUrl } from './emoji.ts';

/** The first bytes of each image type, with their position and the file extension. */
const SIGNATURES = [
  ['\x89PNG', 0, '.png'],
  ['\xff\xd8\xff', 0, '.jpg'],
  ['GIF8', 0, '.gif'],
  ['WEBP', 8, '.webp'],
  ['\0\0\x01\0', 0, '.ico'],
] as const;

/** This many bytes are searched for the first element of an SVG file. */
const HEAD_SIZE = 8192;

const TIME_LIMIT_MS = 30_000;
const SIZE_LIMIT = 5 * 1024 * 1024;

/** Returns the icon file with this base name, whatever its extension. */
export function findIconFile(folder: string, baseName = 'icon'): string | undefined {
  return ICON_EXTENSIONS.map((extension) => join(folder, baseName + extension)).find(isRegularFile);
}

/**
 * Running downloads, by file and address. Every agent watches its workspace, so all of them request a new icon at the
 * same time.
 */
const downloads = new Map<string, Promise<string | null>>();

/** Downloads the image and replaces the folder's icon. Returns the file, or null if the download failed. */
export function downloadIcon(
  folder: string,
  url: string,
  logScope = 'icons',
  baseName = 'icon',
): Promise<string | null> {
  const key = `${join(folder, baseName)} ${url}`;
  return joinRunning(downloads, key, () => fetchIcon(folder, url, logScope, baseName));
}

async function fetchIcon(folder: string, url: string, logScope: string, baseName: string): Promise<string | null> {
  const log = createLogger(logScope);
  log.debug('Downloading icon from:', url);
  try {
    const response = await fetch(url, {
      headers: { 'User-Agent': 'Zorva-Agent/1.0' },
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    });
    if (!response.ok) {
      log.debug('Icon download failed:', response.status, response.statusText);
      await response.body?.cancel();
      return null;
    }
    const image = await readBody(response, SIZE_LIMIT);
    const extension = findImageExtension(image);
    if (!extension) {
      log.debug('This is no image:', url);
      return null;
    }
    const file = join(folder, baseName + extension);
    // A stranger may have made the folder, for example of a skill.
    for (const written of [originFile(file), file]) removeLink(written);
    await atomicWriteFile(originFile(file), `${url}\n${digestOf(image)}`);
    await atomicWriteFile(file, image);
    for (const other of ICON_EXTENSIONS) {
      if (other !== extension) await rm(join(folder, baseName + other), { force: true });
    }
    log.debug('Icon downloaded successfully:', file);
    return file;
  } catch (error) {
    log.debug('Icon download error:', error);
    return null;
  }
}

/**
 * Whether the icon is a web address whose image has not been downloaded yet. False if the user has put an image of
 * their own into the folder, because that image must not be replaced.
 */
export function needsIconDownload(icon: string | undefined, localPath: string | undefined): boolean {
  if (icon === undefined || !isIconUrl(icon)) return false;
  if (!localPath) return true;
  if (!isRegularFile(originFile(localPath))) return false; // without this file, the user has added the image
  try {
    const [address, digest] = readFileSync(originFile(localPath), 'utf8').split('\n');
    return address !== icon && digest === digestOf(readFileSync(localPath));
  } catch {
    return false; // one of the files was removed in the meantime
  }
}

/** Returns the file that stores the web address and the digest of a downloaded icon. */
function originFile(icon: string): string {
  return join(dirname(icon), `.${basename(icon, extname(icon))}.origin`);
}

function digestOf(image: Uint8Array): string {
  return createHash('sha256').update(image).digest('hex');
}

/** Detects the type from the content, because many servers send no type, a wrong one, or a web page. */
function findImageExtension(image: Uint8Array): string | undefined {
  const head = Buffer.from(image.subarray(0, HEAD_SIZE));
  const start = head.toString('latin1');
  const [, firstElement] = /<([a-z][\w:-]*)/i.exec(head.toString().replace(/<!--[^]*?-->/g, '')) ?? [];
  const signed = SIGNATURES.find(([signature, place]) => start.startsWith(signature, place));
  return signed?.[2] ?? (firstElement === 'svg' ? '.svg' : undefined);
}
