import { cutText } from './cut-text.ts';
import { escapeRegex } from './escape-regex.ts';

const SECRETS =
  /\bsk-[\w.*-]+|\b(?:gh[opsur]|github_pat)_\w{16,}|(?<=\bBearer )[\w.~+/=-]{16,}|(?<=:\/\/)[^\s/@]+(?=@)/gi;

/**
 * Matches a signed token, such as "eyJhbGci.eyJzdWIi.c2ln". The part after the first dot is optional, so that a long
 * word with many "eyJ" in it is searched only once. `withoutSecrets` keeps a match without a dot.
 */
const SIGNED_TOKEN = /\beyJ[\w-]+(\.[\w.-]+)?/gi;

/** No secret that `withoutSecrets` finds is longer than this. */
const MAX_SECRET_LENGTH = 10_000;

/**
 * Removes secrets from the output of a program or a provider, because some programs and providers quote the key that
 * they refuse.
 */
export function withoutSecrets(text: string): string {
  return text
    .replace(SECRETS, '[REDACTED]')
    .replace(SIGNED_TOKEN, (token, rest?: string) => (rest ? '[REDACTED]' : token));
}

/**
 * Whether a request's header can contain the text. A key that was typed with a Japanese input method cannot be sent,
 * and `fetch` would reveal one of its characters in the error.
 */
export function fitsInHeader(text: string): boolean {
  return /^[\t -~\x80-\xff]*$/.test(text);
}

/**
 * Returns the beginning of a text without its secrets. Searches only this part, so that the time does not depend on the
 * length of the text.
 */
export function beginningWithoutSecrets(text: string, maxLength: number, redact = withoutSecrets): string {
  const searchedLength = maxLength + MAX_SECRET_LENGTH;
  if (text.length <= searchedLength) return cutText(redact(text), maxLength);
  // The first cut may split a secret, which is then not found. The second cut removes the rest of that secret.
  return cutText(redact(text.slice(0, searchedLength)).slice(0, -MAX_SECRET_LENGTH), maxLength);
}

/** Shorter secrets are not removed from texts. They would match in many places, and the gaps would reveal them. */
const MIN_SECRET_LENGTH = 4;

/**
 * Returns a function that removes these secrets from a text. Also finds secrets that are escaped for a web address or
 * for JSON.
 */
export function createRedactor(secrets: string[]): (text: string) => string {
  const patterns = secrets
    .map((secret) => secret.trim())
    .filter(({ length }) => length >= MIN_SECRET_LENGTH)
    .toSorted((a, b) => b.length - a.length)
    .map((secret) => secret.replace(/[^a-zA-Z\d]/gu, anySpellingOf));
  if (patterns.length === 0) return (text) => text;
  const pattern = new RegExp(patterns.join('|'), 'g');
  return (text) => text.replace(pattern, '[REDACTED]');
}

function anySpellingOf(character: string): string {
  const hex = (code: number, digits: number) =>
    code
      .toString(16)
      .padStart(digits, '0')
      .replace(/[a-f]/g, (letter) => `[${letter}${letter.toUpperCase()}]`);
  const spellings = [
    // `%25` is an escaped "%". In an address that is part of another address's query, "%2F" becomes "%252F".
    [...Buffer.from(character)].map((byte) => `%(?:25)*${hex(byte, 2)}`).join(''),
    character.replace(/[^]/g, (unit) => `\\\\u${hex(unit.charCodeAt(0), 4)}`),
    escapeRegex(JSON.stringify(character).slice(1, -1)),
    escapeRegex(character),
    ...(OTHER_SPELLINGS[character] ?? []).map(escapeRegex),
  ];
  return `(?:${[...new Set(spellings)].join('|')})`;
}

const OTHER_SPELLINGS: Record<string, string[]> = { ' ': ['+'], '/': ['\\/'], '&': ['&amp;'] };
