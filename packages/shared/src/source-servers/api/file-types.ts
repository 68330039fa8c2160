// Detects a file's type from the `Content-Type` header and the first bytes.

/** This many bytes are enough to detect the type. */
export const HEAD_SIZE = 8192;

/**
 * Matched against the output of `bareType`, so lower case without parameters is enough. The suffix
 * branch has no start anchor, so `image/svg+xml` counts as text too.
 */
const TEXT_TYPE =
  /^text\/|\+(json|xml)$|^application\/(json|xml|(x-)?javascript|ecmascript|x-www-form-urlencoded|graphql|(x-)?yaml)$/;

const MIME_TO_EXT = new Map([
  ['application/pdf', '.pdf'],
  ['application/zip', '.zip'],
  ['application/gzip', '.gz'],
  ['application/x-gzip', '.gz'],
  ['application/x-tar', '.tar'],
  ['application/x-rar-compressed', '.rar'],
  ['application/x-7z-compressed', '.7z'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/svg+xml', '.svg'],
  ['image/x-icon', '.ico'],
  ['image/bmp', '.bmp'],
  ['image/tiff', '.tiff'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['audio/ogg', '.ogg'],
  ['audio/flac', '.flac'],
  ['video/mp4', '.mp4'],
  ['video/webm', '.webm'],
  ['video/quicktime', '.mov'],
  ['video/x-msvideo', '.avi'],
  ['application/msword', '.doc'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', '.docx'],
  ['application/vnd.ms-excel', '.xls'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', '.xlsx'],
  ['application/vnd.ms-powerpoint', '.ppt'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', '.pptx'],
]);

/**
 * Each character stands for one byte, as in the Latin-1 text they are compared with. An entry
 * longer than 8 characters could never match, and the first match wins.
 */
const MAGIC_SIGNATURES = [
  ['%PDF', '.pdf'],
  ['\x89PNG', '.png'],
  ['\xff\xd8\xff', '.jpg'],
  ['GIF8', '.gif'],
  ['PK\x03\x04', '.zip'],
  ['Rar!', '.rar'],
  ['\x1f\x8b', '.gz'],
  ['BM', '.bmp'],
  ['ID3', '.mp3'],
  ['\xff\xfb', '.mp3'],
  ['RIFF', '.wav'],
  ['OggS', '.ogg'],
  ['fLaC', '.flac'],
] as const;

/**
 * A missing type counts as text, so `readResponse` then depends on `looksLikeBinary` alone.
 */
export function isTextContentType(contentType: string | null): boolean {
  return !contentType || TEXT_TYPE.test(bareType(contentType));
}

/**
 * Whether the bytes are probably not text. Ignores bytes above 127, because the letters of most languages contain such
 * bytes.
 */
export function looksLikeBinary(bytes: Buffer): boolean {
  const ascii = bytes.subarray(0, HEAD_SIZE).filter((byte) => byte < 128);
  const unprintable = ascii.filter((byte) => byte < 9 || (byte >= 14 && byte < 32));
  // One zero byte decides at once. Otherwise more than a tenth of the ASCII bytes must be control
  // characters: of 200, 20 still pass as text and 21 do not. Empty input gives 0 > 0, so it is
  // text.
  return ascii.includes(0) || unprintable.length * 10 > ascii.length;
}

/**
 * A listed type wins over the bytes. Passing null as the type asks about the bytes alone.
 */
export function getMimeExtension(contentType: string | null, bytes: Buffer): string | undefined {
  const start = bytes.length < 8 ? '' : bytes.toString('latin1', 0, 8);
  return (
    MIME_TO_EXT.get(bareType(contentType ?? '')) ?? MAGIC_SIGNATURES.find(([magic]) => start.startsWith(magic))?.[1]
  );
}

/**
 * Turns `Text/HTML; charset=utf-8` into `text/html`, the form that the map's keys need.
 */
function bareType(contentType: string): string {
  return contentType.toLowerCase().replace(/;.*/s, '').trim();
}
