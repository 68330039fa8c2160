import { extname } from 'node:path';

/** The longest name that file systems allow. */
const MAX_NAME_BYTES = 255;

/** Changes a name so that every platform accepts it, and so that it names an entry directly inside a folder. */
export function sanitizeFilename(name: string): string {
  const safe = name
    .replace(/[/\\<>:"|?*]/g, '_')
    .replace(/[^ -\u{10FFFF}]/gu, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+|[.\s]+$/g, '');
  return safe.slice(0, 200) || 'unnamed';
}

/**
 * Returns the name of an attachment's copy. The name keeps the extension, and leaves room for the ".md" that is
 * appended for a copy of the attachment's text.
 */
export function storedFilename(id: string, name: string): string {
  const extension = /^\.\w{1,16}$/.exec(extname(name))?.[0] ?? '';
  const safe = sanitizeFilename(name);
  const stem = safe.endsWith(extension) ? safe.slice(0, safe.length - extension.length) : safe;
  const room = new Uint8Array(MAX_NAME_BYTES - Buffer.byteLength(`${id}_${extension}.md`));
  const { read } = new TextEncoder().encodeInto(stem, room); // whole characters only
  return `${id}_${stem.slice(0, read)}${extension}`;
}
