import { normalizePath } from './paths.ts';

export type ContentType = 'json' | 'toml' | 'yaml';

const CONTENT_TYPES: [RegExp, ContentType][] = [
  [/\.jsonc?$/i, 'json'],
  [/\.toml$/i, 'toml'],
  [/\.ya?ml$/i, 'yaml'],
];

/** Returns the format of a configuration file, judged by the extension. */
export function getContentType(path: string): ContentType | null {
  return CONTENT_TYPES.find(([pattern]) => pattern.test(path))?.[1] ?? null;
}

/** Whether a path matches one of the patterns, which are written with "/". Ignores letter case on Windows. */
export function matchesPath(patterns: RegExp[], path: string): boolean {
  const flags = process.platform === 'win32' ? 'i' : '';
  return patterns.some((pattern) => new RegExp(pattern, flags).test(normalizePath(path)));
}
