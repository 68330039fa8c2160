import { closeSync, openSync, readFileSync, readSync, statSync, type Stats } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { FileAttachment } from '@zorva-agent/core';
import { createLogger, paths } from '../utils/index.ts';
import { MAX_FILE_SIZE } from './file-limit.ts';
import { getFileType, getMimeType } from './file-types.ts';

const log = createLogger('attachments');
const KIB = 1024;
const MIB = KIB * KIB;

/** A longer text is cut: the model is told so, and reads the rest with its tools. */
export const MAX_TEXT_SIZE = 100 * KIB;

/** The file as the composer holds it, or null when it cannot be attached. Fails when it is too large. */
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
    return type === 'text'
      ? { ...attachment, text: readText(absolutePath, file.size) }
      : { ...attachment, base64: readFileSync(absolutePath, 'base64') };
  } catch (error) {
    log.debug('Cannot read file:', absolutePath, error);
    return null;
  }
}

/** Nothing also for what no file can be called, and for a path through a file. */
function findFile(path: string): Stats | undefined {
  try {
    const entry = statSync(path);
    return entry.isFile() ? entry : undefined;
  } catch {
    return undefined;
  }
}

function readText(path: string, size: number): string {
  if (size <= MAX_TEXT_SIZE) return readFileSync(path, 'utf8');
  const start = Buffer.alloc(MAX_TEXT_SIZE);
  const descriptor = openSync(path, 'r');
  try {
    readSync(descriptor, start);
  } finally {
    closeSync(descriptor);
  }
  // A character that the cut has halved is left out.
  const text = new TextDecoder().decode(start, { stream: true });
  const notice = `[File truncated - showing first ${MAX_TEXT_SIZE / KIB}KB of ${Math.round(size / KIB)}KB]`;
  return `${text}\n\n${notice}`;
}
