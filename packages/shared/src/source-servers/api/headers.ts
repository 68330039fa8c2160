// What an answer's headers say of its name and its letters.

import { decodeText } from '@zorva-agent/core/utils';

const PARAMETER = /(?:^|;)\s*([^\s;="]+)\s*=\s*(?:"((?:\\.|[^"\\])*)"|([^;]*))/gs;

/** The name for a file in `Content-Disposition`; empty when there is none. */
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

/** Against the rules, many servers send a plain name in UTF-8, or encoded as in an address. */
function decodeLoosely(name: string): string {
  for (const text of [unescapePercent(name), name]) {
    try {
      return new TextDecoder('utf-8', { fatal: true }).decode(toBytes(text));
    } catch {
      // It is written in another way.
    }
  }
  return name;
}

function unescapePercent(text: string): string {
  return text.replace(/%([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

/** A header has a character for each byte. */
const toBytes = (text: string): Uint8Array => Buffer.from(text, 'latin1');
