import { relative } from 'node:path';

// Absolute paths are long: what a tool read and wrote is shown relative to the working folder.

const PATH_KEYS = new Set(['file_path', 'path', 'directory', 'folder', 'source', 'destination', 'target']);
const ABSOLUTE_PATHS = /(?<![\w.~-])\/(?:Users|home|var|tmp|opt|etc)[^\s:,\]})"'`]*/g;

export function formatSinglePathToRelative(path: string, baseFolder = process.cwd()): string {
  if (!path.startsWith(baseFolder)) return path;
  const relativePath = relative(baseFolder, path);
  if (relativePath === '') return path;
  return relativePath.startsWith('..') ? relativePath : `./${relativePath}`;
}

export function formatPathsToRelative(text: string, baseFolder?: string): string {
  return text.replace(ABSOLUTE_PATHS, (path) => formatSinglePathToRelative(path, baseFolder));
}

export function formatToolInputPaths(
  input: Record<string, unknown> | undefined,
  baseFolder?: string,
): Record<string, unknown> | undefined {
  if (!input) return input;
  const format = ([key, value]: [string, unknown]): [string, unknown] => {
    if (typeof value !== 'string') return [key, value];
    const isPath = PATH_KEYS.has(key) && value.startsWith('/');
    return [key, isPath ? formatSinglePathToRelative(value, baseFolder) : formatPathsToRelative(value, baseFolder)];
  };
  return Object.fromEntries(Object.entries(input).map(format));
}
