import { normalizePath } from './paths.ts';

export type ContentType = 'json' | 'toml' | 'yaml';

const CONTENT_TYPES: [RegExp, ContentType][] = [
  [/\.jsonc?$/i, 'json'],
  [/\.toml$/i, 'toml'],
  [/\.ya?ml$/i, 'yaml'],
];

/** Of a configuration file, by its name. */
export function getContentType(path: string): ContentType | null {
  return CONTENT_TYPES.find(([pattern]) => pattern.test(path))?.[1] ?? null;
}

/** The patterns are written with "/". On Windows letter case means nothing. */
export function matchesPath(patterns: RegExp[], path: string): boolean {
  const flags = process.platform === 'win32' ? 'i' : '';
  return patterns.some((pattern) => new RegExp(pattern, flags).test(normalizePath(path)));
}
