import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { FileAttachment, StoredAttachment } from '@zorva-agent/core';
import { decodeText } from '@zorva-agent/core/utils';
import { ensureSessionDir, getSessionAttachmentsPath, validateSessionId } from '@zorva-agent/shared/sessions';
import { atomicWriteFile } from '@zorva-agent/shared/utils';
import { storedFilename } from './file-names.ts';
import { prepareImage } from './images.ts';
import { readOfficeText } from './office-text.ts';

/**
 * In bytes. The content of an attachment may differ by this much from the size that the page has given. With a greater
 * difference, the attachment counts as damaged.
 */
const SIZE_TOLERANCE = 100;

/**
 * Stores an attachment in the session's folder, together with a preview of a picture, or with a copy that the agent can
 * read: the text of a document, or a text in UTF-8. If this fails, no file stays behind.
 */
export async function storeAttachment(
  workspaceRoot: string,
  sessionId: string,
  attachment: FileAttachment,
): Promise<StoredAttachment> {
  const { type, name, mimeType, size } = attachment;
  if (size === 0) throw new Error('Cannot attach empty file');
  validateSessionId(sessionId);
  const bytes = readContent(attachment);
  const { preview, resized } = type === 'image' && attachment.base64 ? await prepareImage(bytes, mimeType) : {};
  const markdown = type === 'office' ? await readOfficeText(bytes, name) : undefined;
  const utf8 = type === 'text' || type === 'unknown' ? convertToUtf8(bytes) : undefined;

  const id = randomUUID();
  const folder = getSessionAttachmentsPath(workspaceRoot, sessionId);
  const storedPath = join(folder, storedFilename(id, name));
  const written: string[] = [];
  const write = async (path: string, content: string | Buffer) => {
    // The temporary file gets a short name. The usual one is the file's own name with a suffix, which could be too
    // long.
    await atomicWriteFile(path, content, { temporaryName: `.${id}.tmp` });
    written.push(path);
    return path;
  };
  try {
    ensureSessionDir(workspaceRoot, sessionId);
    return {
      id,
      type,
      name,
      mimeType,
      size: resized?.length ?? size,
      originalSize: resized && size,
      storedPath: await write(storedPath, resized ?? bytes),
      thumbnailPath: preview && (await write(join(folder, `${id}_thumb.png`), preview)),
      thumbnailBase64: preview?.toString('base64'),
      markdownPath: markdown
        ? await write(`${storedPath}.md`, markdown)
        : utf8 && (await write(`${storedPath}.txt`, utf8)),
      wasResized: resized !== undefined,
      resizedBase64: resized?.toString('base64'),
    };
  } catch (error) {
    await Promise.allSettled(written.map((path) => rm(path)));
    throw error;
  }
}

function readContent({ base64, text, size }: FileAttachment): Buffer {
  if (base64) {
    const bytes = Buffer.from(base64, 'base64');
    if (Math.abs(bytes.length - size) <= SIZE_TOLERANCE) return bytes;
    throw new Error(`Attachment corrupted: size mismatch (expected ${size}, got ${bytes.length})`);
  }
  if (text) return Buffer.from(text);
  throw new Error('Attachment has no content (neither base64 nor text)');
}

/** Returns undefined if the file is already in UTF-8, or if it contains no text. */
function convertToUtf8(bytes: Buffer): string | undefined {
  if (isUtf8(bytes)) return undefined;
  const text = decodeText(bytes);
  return /[\0\uFFFD]/.test(text) ? undefined : text;
}
