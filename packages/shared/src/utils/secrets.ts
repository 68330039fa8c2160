import { cutText } from './cut-text.ts';
import { escapeRegex } from './escape-regex.ts';

const SECRETS =
  /\bsk-[\w.*-]+|\b(?:gh[opsur]|github_pat)_\w{16,}|(?<=\bBearer )[\w.~+/=-]{16,}|(?<=:\/\/)[^\s/@]+(?=@)/gi;

/** Also matches the beginning of a token without the rest. Otherwise each "eyJ" in a long word would search all of it. */
const SIGNED_TOKEN = /\beyJ[\w-]+(\.[\w.-]+)?/gi;

/** Longer than any secret that is looked for. */
const MAX_SECRET_LENGTH = 10_000;

/** For a text that comes from a program or a provider: some quote the key that they refuse. */
export function withoutSecrets(text: string): string {
  return text
    .replace(SECRETS, '[REDACTED]')
    .replace(SIGNED_TOKEN, (token, rest?: string) => (rest ? '[REDACTED]' : token));
}

/** For a text of any length, of which only the beginning is shown: the rest is not searched. */
export function beginningWithoutSecrets(text: string, maxLength: number, redact = withoutSecrets): string {
  const searchedLength = maxLength + MAX_SECRET_LENGTH;
  if (text.length <= searchedLength) return cutText(redact(text), maxLength);
  // A secret that the first cut divides is not found, so the second one removes what is left of it.
  return cutText(redact(text.slice(0, searchedLength)).slice(0, -MAX_SECRET_LENGTH), maxLength);
}

/** A shorter one would be found in every text, and the gaps would tell what it is. */
const MIN_SECRET_LENGTH = 4;

/** Takes known secrets out of texts, also where they are escaped as in an address or in JSON. */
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
    // An address may stand in the query of another.
    [...Buffer.from(character)].map((byte) => `%(?:25)*${hex(byte, 2)}`).join(''),
    character.replace(/[^]/g, (unit) => `\\\\u${hex(unit.charCodeAt(0), 4)}`),
    escapeRegex(JSON.stringify(character).slice(1, -1)),
    escapeRegex(character),
    ...(OTHER_SPELLINGS[character] ?? []).map(escapeRegex),
  ];
  return `(?:${[...new Set(spellings)].join('|')})`;
}

const OTHER_SPELLINGS: Record<string, string[]> = { ' ': ['+'], '/': ['\\/'], '&': ['&amp;'] };
