import { readFileSync, statSync, type Stats } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { FileAttachment } from '@zorva-agent/core';
import { decodeText } from '@zorva-agent/core/utils';
import { createLogger, paths } from '../utils/index.ts';
import { MAX_FILE_SIZE } from './file-limit.ts';
import { getFileType, getMimeType } from './file-types.ts';

const log = createLogger('attachments');
const KIB = 1024;
const MIB = KIB * KIB;

/** A longer text is cut, with a note at its end. */
export const MAX_TEXT_SIZE = 100 * KIB;

/**
 * Reads a file as an attachment for the message field. Returns null if it cannot be attached. Throws if it is too
 * large.
 */
export function readFileAttachment(path: string): FileAttachment | null {
  const absolutePath = resolve(paths.expandTilde(path));
  const name = basename(absolutePath);
  const file = findFile(absolutePath);
  if (!file) return null;
  if (file.size > MAX_FILE_SIZE) {
    throw new Error(`File too large: ${name} (${Math.round(file.size / MIB)}MB > ${MAX_FILE_SIZE / MIB}MB limit)`);
  }
  const type = getFileType(absolutePath);
  const attachment = { type, path: absolutePath, name, mimeType: getMimeType(absolutePath), size: file.size };
  try {
    const bytes = readFileSync(absolutePath);
    // Includes the original bytes of a text file too, because its text may have been cut. The file may also be binary,
    // such as an archive with an unknown extension.
    const content = { ...attachment, base64: bytes.toString('base64') };
    return type === 'text' ? { ...content, text: toText(bytes) } : content;
  } catch (error) {
    log.debug('Cannot read file:', absolutePath, error);
    return null;
  }
}

/**
 * Returns undefined if there is no file at this path. Also returns undefined for an invalid path, and for a path that
 * leads through a file, such as "notes.txt/a".
 */
function findFile(path: string): Stats | undefined {
  try {
    const entry = statSync(path);
    return entry.isFile() ? entry : undefined;
  } catch {
    return undefined;
  }
}

function toText(bytes: Buffer): string {
  if (bytes.length <= MAX_TEXT_SIZE) return decodeText(bytes);
  const text = decodeText(bytes.subarray(0, MAX_TEXT_SIZE), undefined, { isCut: true });
  const notice = `[File truncated - showing first ${MAX_TEXT_SIZE / KIB}KB of ${Math.round(bytes.length / KIB)}KB]`;
  return `${text}\n\n${notice}`;
}
