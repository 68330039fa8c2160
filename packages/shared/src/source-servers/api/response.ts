import * as z from 'zod';
import { DownloadFailure, formatBytes, saveBinaryResponse } from './downloads.ts';
import { getMimeExtension, HEAD_SIZE, isTextContentType, looksLikeBinary } from './file-types.ts';
import { decodeBody } from './headers.ts';

export const MAX_DOWNLOAD_SIZE = 500 * 1024 * 1024;

interface ResponseContext {
  /** The path of the request. */
  path: string;
  /** If missing, no response is saved as a file. */
  sessionPath?: string;
  redact(text: string): string;
}

/**
 * Returns the response's text without the credential. If the response is a file, saves the file and returns a record
 * that says where it is.
 */
export async function readResponse(
  response: Response,
  { path, sessionPath, redact }: ResponseContext,
): Promise<string> {
  const declaredSize = Number(response.headers.get('content-length'));
  if (declaredSize > MAX_DOWNLOAD_SIZE) throw tooLarge(declaredSize);
  const mimeType = response.headers.get('content-type');
  const origin = { path, disposition: redact(response.headers.get('content-disposition') ?? '') };
  const { head, content } = await peek(withinSizeLimit(response));
  // The body of an error response is an error message, so it is never saved as a file.
  const folder = response.ok ? sessionPath : undefined;
  const isBinary = looksLikeBinary(head);
  if (folder && (isBinary || !isTextContentType(mimeType))) {
    // A file with an unknown type may be text, such as JSON Lines. A text may repeat the credential, which is then
    // removed.
    const isText = !isBinary && !getMimeExtension(null, head);
    const file = {
      mimeType: mimeType && redact(mimeType),
      head,
      content: isText ? redacted(content, redact) : content,
    };
    return saveBinaryResponse(folder, { ...origin, ...file });
  }
  if (!response.ok && isBinary) return `(binary content of the type ${redact(mimeType ?? 'unknown')})`;

  const chunks: Uint8Array[] = [];
  for await (const chunk of content) chunks.push(chunk);
  const text = decodeBody(Buffer.concat(chunks), mimeType);
  const attachment = folder && mimeType?.includes('application/json') && decodeMailAttachment(text);
  return attachment
    ? saveBinaryResponse(folder, { ...origin, mimeType: null, head: attachment, content: [attachment] })
    : redact(text);
}

/** Counts the received bytes. The declared size is not enough, because it may be missing or be the compressed size. */
async function* withinSizeLimit({ body }: Response): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > MAX_DOWNLOAD_SIZE) throw tooLarge(size);
    yield chunk;
  }
}

/** Returns the first bytes, and an iterator over the whole content. */
async function peek(chunks: AsyncGenerator<Uint8Array>) {
  let head = Buffer.alloc(0);
  while (head.length < HEAD_SIZE) {
    const { done, value } = await chunks.next();
    if (done) break;
    head = Buffer.concat([head, value]);
  }
  async function* all() {
    yield head;
    yield* chunks;
  }
  return { head, content: all() };
}

/**
 * Removes the credential from a text file. Processes whole lines, so that the credential is never split between two
 * parts. Decodes as Latin-1, because this keeps all bytes of any encoding unchanged.
 */
async function* redacted(chunks: AsyncIterable<Uint8Array>, redact: ResponseContext['redact']) {
  const clean = (lines: Uint8Array[]) => Buffer.from(redact(Buffer.concat(lines).toString('latin1')), 'latin1');
  const held: Uint8Array[] = [];
  for await (const chunk of chunks) {
    const end = chunk.lastIndexOf(0x0a) + 1;
    if (end > 0) yield clean([...held.splice(0), chunk.subarray(0, end)]);
    held.push(chunk.subarray(end));
  }
  yield clean(held);
}

const mailAttachmentSchema = z.object({ data: z.string().min(101), size: z.number() });

/**
 * Some mail APIs send an attachment as Base64 text inside JSON. Returns the attachment, or null if the text is not of
 * this kind.
 */
function decodeMailAttachment(text: string): Buffer | null {
  try {
    const { data, size } = mailAttachmentSchema.parse(JSON.parse(text));
    // Checks the characters first, because the decoder skips invalid ones and would accept any text.
    if (/[^\w+/-]/.test(data.replace(/==?$/, ''))) return null;
    const bytes = Buffer.from(data, 'base64');
    return Math.abs(bytes.length - size) < 100 ? bytes : null;
  } catch {
    return null; // This is not a mail attachment.
  }
}

function tooLarge(size: number): DownloadFailure {
  return new DownloadFailure(
    `Response too large: ${formatBytes(size)} exceeds ${formatBytes(MAX_DOWNLOAD_SIZE)} limit. Use a streaming download tool for large files.`,
  );
}
