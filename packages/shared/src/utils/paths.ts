import { homedir } from 'node:os';
import { isAbsolute, normalize, resolve, sep } from 'node:path';
import { escapeRegex } from './escape-regex.ts';

// A path under the home folder is stored with a leading "~", so that it survives a move of that folder.

/** The absolute form of a stored path. An empty or absent one stays as it is. */
export function expandPath(path: string, baseFolder?: string): string;
export function expandPath(path: string | undefined, baseFolder?: string): string | undefined;
export function expandPath(path: string | undefined, baseFolder = process.cwd()): string | undefined {
  if (!path) return path;
  const home = homedir();
  const expanded = expandTilde(path, home)
    .replaceAll('${HOME}', () => home)
    .replace(/\$HOME(?=\/|$)/g, () => home);
  return normalize(isAbsolute(expanded) ? expanded : resolve(baseFolder, expanded));
}

/** Only a leading "~" that stands for the given home folder. */
export function expandTilde(path: string, home: string): string {
  return path.replace(sep === '\\' ? /^~(?=[\\/]|$)/ : /^~(?=\/|$)/, () => home);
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

/**
 * What may stand before a path: no part of a longer path, but a compiler's option (`-I/home/ann/include`), or a line
 * break as JSON has it.
 */
const BEFORE_A_PATH = String.raw`(?<=^|[^\w.-]|(?:^|[^\w.-])-[A-Za-z]|\\[nrt])`;

/** The text with "~" wherever it names the home folder. */
export function shortenHomePaths(text: string): string {
  const home = homedir();
  const names = [...new Set([home, normalizePath(home)])].map(escapeRegex).join('|');
  // A dot may be the sentence's.
  return text.replace(new RegExp(String.raw`${BEFORE_A_PATH}(${names})(?![\w-]|\.[\w-])`, 'g'), '~');
}

/** With "/" between its parts, whatever the platform. */
export function normalizePath(path: string): string {
  return path.replaceAll('\\', '/');
}

/**
 * Whether the name can only mean an entry directly inside a folder. Call it before you make a path of a name from
 * outside.
 */
export function isEntryName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name);
}
