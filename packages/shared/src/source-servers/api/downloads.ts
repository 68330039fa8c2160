import { lstat, mkdir, open, rm, type FileHandle } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { hasCode, reasonOf } from '@zorva-agent/core/utils';
import { cutText } from '../../utils/index.ts';
import { getMimeExtension } from './file-types.ts';
import { readFilename } from './headers.ts';

/** An error whose message is sent to the model as the tool's whole answer. */
export class DownloadFailure extends Error {}

export interface Download {
  /** The value of the `Content-Disposition` header. */
  disposition: string;
  /** The path of the request. */
  path: string;
  mimeType: string | null;
  /** The first bytes of the content. */
  head: Buffer;
  /** The whole content, including `head`. */
  content: AsyncIterable<Uint8Array> | Iterable<Uint8Array>;
}

const MAX_NAME_BYTES = 255;
const MAX_ATTEMPTS = 100;

/** Writes the content to a new file while it arrives. Returns the record for the model. */
export async function saveBinaryResponse(sessionPath: string, download: Download): Promise<string> {
  const folder = join(sessionPath, 'downloads');
  await mkdir(folder, { recursive: true }).catch((error: unknown) => {
    throw new DownloadFailure(`Failed to create downloads directory: ${reasonOf(error)}`);
  });
  // A session from a stranger could contain a link instead of the folder, for example to the programs that the desktop
  // starts at every login.
  if ((await lstat(folder)).isSymbolicLink()) throw new DownloadFailure(`Failed to save file: ${folder} is a link`);
  const { filename, file } = await createFile(folder, extractFilename(download));
  const path = join(folder, filename);
  const stream = file.createWriteStream();
  try {
    await pipeline(download.content, stream);
  } catch (error) {
    // Deletes the partial file, because it would look like a complete one.
    await file.close();
    await rm(path, { force: true });
    const isOfWriting = error instanceof Error && 'syscall' in error && error.syscall === 'write';
    throw isOfWriting ? new DownloadFailure(`Failed to save file: ${reasonOf(error)}`) : error;
  }
  const size = stream.bytesWritten;
  const { mimeType } = download;
  const record = { type: 'file_download', path, filename, mimeType, size, sizeHuman: formatBytes(size) };
  return JSON.stringify(record, null, 2);
}

export function formatBytes(count: number): string {
  const power = [1, 2, 3].findLast((exponent) => count >= 1024 ** exponent);
  return power ? `${(count / 1024 ** power).toFixed(1)} ${'KMG'[power - 1]}B` : `${count} B`;
}

async function createFile(folder: string, name: string): Promise<{ filename: string; file: FileHandle }> {
  const extension = Buffer.byteLength(extname(name)) <= 32 ? extname(name) : '';
  const stem = name.slice(0, name.length - extension.length);
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const end = (attempt ? `-${attempt}` : '') + extension;
    const { read } = new TextEncoder().encodeInto(stem, new Uint8Array(MAX_NAME_BYTES - Buffer.byteLength(end)));
    const filename = stem.slice(0, read) + end;
    try {
      return { filename, file: await open(join(folder, filename), 'wx') };
    } catch (error) {
      const isTaken = hasCode(error, 'EEXIST');
      if (!isTaken) throw new DownloadFailure(`Failed to save file: ${reasonOf(error)}`);
    }
  }
  throw new DownloadFailure(`Failed to save file after ${MAX_ATTEMPTS} attempts - too many collisions`);
}

function extractFilename({ disposition, path, mimeType, head }: Download): string {
  const lastSegment = path.replace(/\?.*/s, '').replace(/^.*\//s, '');
  const time = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19);
  return (
    sanitizeFilename(readFilename(disposition)) ||
    (lastSegment.includes('.') && sanitizeFilename(lastSegment)) ||
    `download_${time}${getMimeExtension(mimeType, head) ?? '.bin'}`
  );
}

/**
 * Returns an empty string if no usable name remains. The name must not begin with a dot, because programs read their
 * configuration from files such as `.git`. It must not begin with an invisible character either, because some file
 * systems ignore those.
 */
function sanitizeFilename(name: string): string {
  const safe = name.replace(/[/\\:*?"<>|\s\p{Cc}_]+/gu, '_').replace(/^[._\p{Cf}]+|_$/gu, '');
  return cutText(safe, 200);
}
