import { homedir } from 'node:os';
import { isAbsolute, join, normalize, resolve } from 'node:path';

// A path under the home folder is stored with a leading "~", so that it survives a move of that folder.

/** The absolute form of a stored path. An empty or absent one stays as it is. */
export function expandPath(path: string, baseFolder?: string): string;
export function expandPath(path: string | undefined, baseFolder?: string): string | undefined;
export function expandPath(path: string | undefined, baseFolder = process.cwd()): string | undefined {
  if (!path) return path;
  const home = homedir();
  if (path === '~') return home;
  const expanded = (path.startsWith('~/') ? join(home, path.slice(2)) : path)
    .replaceAll('${HOME}', () => home)
    .replace(/\$HOME(?=\/|$)/g, () => home);
  return normalize(isAbsolute(expanded) ? expanded : resolve(baseFolder, expanded));
}

/** The form in which a path is stored. An empty or absent one stays as it is. */
export function toPortablePath(path: string): string;
export function toPortablePath(path: string | undefined): string | undefined;
export function toPortablePath(path: string | undefined): string | undefined {
  if (!path || path === '~' || path.startsWith('~/')) return path;
  const home = homedir();
  const normalized = normalize(path);
  if (normalized === home) return '~';
  if (normalized.startsWith(home) && /[/\\]/.test(normalized.charAt(home.length)))
    return `~/${normalized.slice(home.length + 1)}`;
  return normalized;
}

/** With "/" between its parts, whatever the platform. */
export function normalizePath(path: string): string {
  return path.replaceAll('\\', '/');
}

/**
 * Whether a name from outside can only mean an entry directly inside a folder. Whoever makes a path of such a name asks
 * first.
 */
export function isEntryName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name);
}
