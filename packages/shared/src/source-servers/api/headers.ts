// Reads file names and character encodings from the headers of a response.

import { decodeText } from '@zorva-agent/core/utils';

const PARAMETER = /(?:^|;)\s*([^\s;="]+)\s*=\s*(?:"((?:\\.|[^"\\])*)"|([^;]*))/gs;

/** Returns the file name in a `Content-Disposition` header, or an empty string. */
export function readFilename(disposition: string): string {
  const parameters = readParameters(disposition);
  const [, charset, encoded] = /^([^']*)'[^']*'(.*)$/s.exec(parameters.get('filename*') ?? '') ?? [];
  if (encoded) return decodeText(toBytes(unescapePercent(encoded)), charset);
  return decodeLoosely(parameters.get('filename') ?? '');
}

export function decodeBody(bytes: Uint8Array, contentType: string | null): string {
  return decodeText(bytes, readParameters(contentType ?? '').get('charset'));
}

function readParameters(header: string): Map<string, string> {
  return new Map(
    Array.from(header.matchAll(PARAMETER), ([, name = '', quoted, plain = '']) => [
      name.toLowerCase(),
      quoted?.replace(/\\(["\\])/g, '$1') ?? plain.trim().replace(/^(["'])(.*?)\1?$/s, '$2'),
    ]),
  );
}

/** Decodes a plain file name. Many servers break the standard and send it in UTF-8 or percent-encoded. */
function decodeLoosely(name: string): string {
  for (const text of [unescapePercent(name), name]) {
    try {
      return new TextDecoder('utf-8', { fatal: true }).decode(toBytes(text));
    } catch {
      // This form of the name is not valid UTF-8. The loop tries the next form, or the name is returned as it was
      // received.
    }
  }
  return name;
}

function unescapePercent(text: string): string {
  return text.replace(/%([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

/** Node decodes a header into one character for each byte. This restores the bytes. */
const toBytes = (text: string): Uint8Array => Buffer.from(text, 'latin1');
