import { isRecord } from '@zorva-agent/core/utils';

export type Fields = Record<string, unknown>;

// TypeScript does not declare `rawJSON` yet.
const json: JSON & { rawJSON?: (text: string) => unknown } = JSON;

/** Returns undefined for a text that is not JSON. Integers that a number cannot hold exactly become a bigint. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text, /\d{16}/.test(text) ? keepDigits : undefined);
  } catch {
    // Expected, because most texts from agents and tools are not JSON.
    return undefined;
  }
}

export function stringifyJson(value: unknown, indent?: number): string {
  const withDigits = (_: string, part: unknown) =>
    typeof part === 'bigint' ? (json.rawJSON?.(String(part)) ?? String(part)) : part;
  return JSON.stringify(value, withDigits, indent) ?? '';
}

export function looksLikeJson(text: string): boolean {
  const trimmed = text.trim();
  return ['{}', '[]'].includes(`${trimmed.at(0)}${trimmed.at(-1)}`);
}

/** Parses a text that is a JSON object or list. Returns undefined for any other text. */
export function parseJsonStructure(text: string): unknown {
  return looksLikeJson(text) ? parseJson(text.trim()) : undefined;
}

/** Replaces strings that contain a JSON object or list by the parsed value, at any depth. */
export function deepParseJsonStrings(value: unknown): unknown {
  if (typeof value === 'string') {
    const parsed = parseJsonStructure(value);
    return parsed === undefined ? value : deepParseJsonStrings(parsed);
  }
  if (Array.isArray(value)) return value.map(deepParseJsonStrings);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, deepParseJsonStrings(part)]));
}

// Input from models and tools can have any type. In the functions below, a value of the wrong type counts as absent.

export function fieldsIn(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

export function textIn(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

export function numberIn(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}

export function listIn(value: unknown): unknown[] | undefined {
  return Array.isArray(value) ? value : undefined;
}

function keepDigits(_: string, value: unknown, { source = '' }: { source?: string } = {}): unknown {
  return typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(source) ? BigInt(source) : value;
}
