import { extname } from 'node:path';

/** The length of the longest file name that most file systems allow. */
const MAX_NAME_BYTES = 255;

/**
 * Replaces or removes the characters that some platform does not allow in a file name. The result contains no "/" and
 * is never "..", so the file is always directly inside its folder.
 */
export function sanitizeFilename(name: string): string {
  const safe = name
    .replace(/[/\\<>:"|?*]/g, '_')
    .replace(/[^ -\u{10FFFF}]/gu, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+|[.\s]+$/g, '');
  return safe.slice(0, 200) || 'unnamed';
}

/**
 * Returns the file name for the copy of an attachment, such as `<id>_report.pdf`. It is short enough for a further
 * ".txt", because a copy of the attachment's text can get that ending.
 */
export function storedFilename(id: string, name: string): string {
  const extension = /^\.\w{1,16}$/.exec(extname(name))?.[0] ?? '';
  const safe = sanitizeFilename(name);
  const stem = safe.endsWith(extension) ? safe.slice(0, safe.length - extension.length) : safe;
  const room = new Uint8Array(MAX_NAME_BYTES - Buffer.byteLength(`${id}_${extension}.txt`));
  const { read } = new TextEncoder().encodeInto(stem, room); // never cuts a character in half
  return `${id}_${stem.slice(0, read)}${extension}`;
}
