import { isAbsolute, relative } from 'node:path';
import { isRecord, pathStartsWith } from '@zorva-agent/core/utils';
import { escapeRegex } from '../utils/index.ts';

const PATH_KEYS = new Set(['file_path', 'path', 'directory', 'folder', 'source', 'destination', 'target']);

/**
 * Makes the paths in a tool's input relative to the folder, if they are inside it. Does not change file contents and
 * commands.
 */
export function formatToolInputPaths(input: Record<string, unknown>, folder?: string): Record<string, unknown> {
  if (!folder) return input;
  const format = (key: string, value: unknown): unknown => {
    // The input of a patch tool contains a list of files, so the paths in each entry are formatted too.
    if (Array.isArray(value)) return value.map((item) => (isRecord(item) ? formatToolInputPaths(item, folder) : item));
    return PATH_KEYS.has(key) && typeof value === 'string' ? formatSinglePathToRelative(value, folder) : value;
  };
  return Object.fromEntries(Object.entries(input).map(([key, value]) => [key, format(key, value)]));
}

/** Shortens the paths in a text that a tool returned. */
export function formatPathsToRelative(text: string, folder?: string): string {
  if (!folder) return text;
  return text.replace(new RegExp(`(?<![\\w.~/\\\\-])${escapeRegex(folder)}[/\\\\](?=[^\\s/\\\\])`, 'g'), './');
}

function formatSinglePathToRelative(path: string, folder: string): string {
  const inside = isAbsolute(path) && pathStartsWith(path, folder) && relative(folder, path);
  return inside ? `./${inside}` : path;
}
