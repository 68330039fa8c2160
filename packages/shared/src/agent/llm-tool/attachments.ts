/*
 * Turns the attachments of a model call into text and image blocks, or refuses them with a message
 * that says what to change. Each path is resolved and checked on disk before anything is read, and
 * its ending then decides between the image and the text branch. `loadAttachments` adds up the
 * text sizes and puts the attachment's position before an error. `imageTypeOf` needs only the
 * path, so a caller can detect images without loading them.
 */
import { existsSync, statSync, type Stats } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import type { ImageBlockParam, TextBlockParam } from '@anthropic-ai/sdk/resources';
import { reasonOf } from '@zorva-agent/core/utils';
import { paths } from '../../utils/index.ts';
import type { Attachment } from './input.ts';
import { outlineOf } from './outline.ts';

// Files that are too large are refused. If they were shortened, the model would answer as if it had read the whole
// file.

const MAX_FILE_LINES = 2000;
/**
 * Applies only to a file without a line range.
 */
const MAX_FILE_BYTES = 500_000;
const MAX_IMAGE_BYTES = 5_000_000;
/**
 * Counts only text, because images report 0 bytes. Four files of 500,000 bytes just fit, and any
 * further text is refused.
 */
const MAX_TOTAL_CONTENT_BYTES = 2_000_000;
/**
 * Counted in characters of the decoded text, not in bytes.
 */
const BINARY_CHECK_LENGTH = 8192;

const IMAGE_TYPES = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
] as const);

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };

export type ContentBlock = TextBlockParam | ImageBlockParam;

type FilePart = Exclude<Attachment, string>;

/**
 * Returns one content block for each attachment, in the same order. Relative paths start in `folder`. Throws at the
 * first attachment that is refused.
 */
export async function loadAttachments(
  attachments: Attachment[],
  folder: string,
  signal: AbortSignal,
): Promise<ContentBlock[]> {
  const blocks: ContentBlock[] = [];
  let totalBytes = 0;
  // Works through the files one at a time, so the blocks keep their order and nothing after a
  // refused attachment is read.
  for (const [index, attachment] of attachments.entries()) {
    const part = toPart(attachment);
    // An empty path stays empty here. `resolve` would turn it into the folder itself, and the
    // check for an invalid path would not notice it.
    const path = part.path && resolve(folder, paths.expandTilde(part.path));
    const { block, bytes } = await processAttachment({ ...part, path }, signal).catch((cause: unknown) => {
      throw new Error(`Attachment ${index + 1}: ${reasonOf(cause)}`, { cause });
    });
    totalBytes += bytes;
    if (totalBytes > MAX_TOTAL_CONTENT_BYTES) {
      throw new Error(
        'Total attachment size exceeds 2MB limit.\n\nOptions:\n1. Use line ranges to reduce content: {path: "...", startLine: X, endLine: Y}\n2. Split into multiple call_llm calls\n3. Remove some attachments',
      );
    }
    blocks.push(block);
  }
  return blocks;
}

/** Returns the image type by the file's ending, or undefined for other files. */
export function imageTypeOf(attachment: Attachment) {
  const path = toPart(attachment).path.toLowerCase();
  // Only the ending counts, in upper or lower case: `Photo.PNG` is `image/png`, while
  // `photo.png.txt` is text.
  return [...IMAGE_TYPES].find(([ending]) => path.endsWith(`.${ending}`))?.[1];
}

function toPart(attachment: Attachment): FilePart {
  return typeof attachment === 'string' ? { path: attachment } : attachment;
}

/** `bytes` is the size of the text, and 0 for images. */
async function processAttachment(part: FilePart, signal: AbortSignal): Promise<{ block: ContentBlock; bytes: number }> {
  const { path, startLine, endLine } = part;
  if (!path) throw new Error('Invalid path (got string)');
  const name = (basename(path) || path).replace(/[&<>"']/g, (character) => ENTITIES[character] ?? character);
  const { size } = statRegularFile(path, name);
  const hasRange = Boolean(startLine ?? endLine);
  const read = (kind: string, encoding: BufferEncoding) =>
    readFile(path, { encoding, signal }).catch((cause: unknown) => {
      throw accessFailure(cause, name, `Failed to read ${kind}`);
    });

  const imageType = imageTypeOf(part);
  if (imageType) {
    if (hasRange) throw new Error('Line ranges not supported for images. Remove startLine/endLine.');
    // Compares the size on disk. The base64 text that is sent is about a third longer.
    if (size > MAX_IMAGE_BYTES) throw new Error(`Image too large (${(size / 1e6).toFixed(1)}MB, max 5MB): ${name}`);
    const data = await read('image', 'base64');
    return { block: { type: 'image', source: { type: 'base64', media_type: imageType, data } }, bytes: 0 };
  }

  if (startLine && endLine) checkRange(startLine, endLine);
  // Checked before reading, so an oversized file is never loaded. With a range, the whole file is
  // still read and the lines are cut out afterwards.
  if (!hasRange && size > MAX_FILE_BYTES) {
    throw new Error(
      `File too large (${Math.round(size / 1000)}KB, max 500KB).\n\n${rangeHint(path)}\n\nTip: Try reading a smaller section first to understand the file structure.`,
    );
  }
  const text = await read('file', 'utf8');
  if (text.slice(0, BINARY_CHECK_LENGTH).includes('\0')) {
    throw new Error(
      `"${name}" appears to be a binary file, not text. Only text files and images (png, jpg, gif, webp) are supported.`,
    );
  }
  if (!text.trim()) throw new Error(`"${name}" is empty or contains only whitespace. Nothing to process.`);
  const { note, content } = selectLines(text, part);
  // The size covers the selected lines only, without the note and the tag around them.
  return {
    block: { type: 'text', text: `<file path="${name}">\n${note}${content}\n</file>` },
    bytes: Buffer.byteLength(content),
  };
}

function statRegularFile(path: string, name: string): Stats {
  if (!existsSync(path)) throw new Error(`File not found: ${path}`);
  let file: Stats;
  try {
    // Can still fail after the check above, for example if the file disappears between the two
    // calls.
    file = statSync(path);
  } catch (cause) {
    if (/ENOENT|ELOOP/.test(reasonOf(cause))) throw new Error(`Broken symlink or file moved: ${path}`, { cause });
    throw accessFailure(cause, name, 'Cannot access');
  }
  if (file.isDirectory())
    throw new Error(`"${name}" is a directory, not a file. Use Glob to find files in directories.`);
  // Refuses pipes and devices, because reading them may never end.
  if (!file.isFile()) throw new Error(`"${name}" is not a regular file.`);
  return file;
}

function accessFailure(cause: unknown, name: string, what: string): Error {
  const reason = reasonOf(cause);
  // Recognizes a denied access by the text of the reason. Any other failure, including an aborted
  // read, keeps its reason in the message.
  const isDenied = /EACCES|permission/.test(reason);
  const message = isDenied
    ? `Permission denied reading "${name}". Check file permissions.`
    : `${what} "${name}": ${reason}`;
  return new Error(message, { cause });
}

function checkRange(startLine: number, endLine: number): void {
  if (startLine > endLine) throw new Error(`startLine (${startLine}) cannot be greater than endLine (${endLine})`);
  // Both ends are included, so 1 to 2000 is allowed and 1 to 2001 is not. The file has not been
  // read yet, so an `endLine` far beyond its end is refused too, although `selectLines` would cut
  // it back.
  const count = endLine - startLine + 1;
  if (count > MAX_FILE_LINES) {
    throw new Error(`Line range too large (${count} lines, max 2000). Reduce the range or split into multiple calls.`);
  }
}

function selectLines(text: string, { path, startLine, endLine }: FilePart): { note: string; content: string } {
  const lines = text.split('\n');
  // A line break at the end of the file adds an empty last line: `a\nb\n` counts as 3 lines.
  const total = lines.length;
  if (!startLine && !endLine) {
    if (total <= MAX_FILE_LINES) return { note: '', content: text };
    // The outline lets the calling model choose a useful range for its next attempt.
    throw new Error(
      `File too large (${total} lines, ${Math.round(text.length / 1024)}KB, max 2000 lines).\n\n${rangeHint(path)}\n\nFile structure (${total} lines total):\n${outlineOf(lines)}`,
    );
  }
  const first = startLine ?? 1;
  const last = Math.min(endLine ?? total, total);
  if (first > total) throw new Error(`startLine (${first}) exceeds file length (${total} lines)`);
  return { note: `[Lines ${first}-${last} of ${total}]\n`, content: lines.slice(first - 1, last).join('\n') };
}

function rangeHint(path: string): string {
  // The path is already resolved here, so the example does not depend on the call's folder.
  return `Use a line range to select a portion:\n  { path: "${path}", startLine: 1, endLine: 500 }`;
}
