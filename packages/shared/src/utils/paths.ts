import { homedir } from 'node:os';
import { isAbsolute, normalize, resolve, sep } from 'node:path';
import { escapeRegex } from './escape-regex.ts';

// Paths inside the home folder are stored with "~" at the start, so that they stay valid if the home folder moves.

/** Returns the absolute form of a stored path. Returns an empty or missing path unchanged. */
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

/** Replaces "~" at the start with the home folder. Does not change "~bob", which means another person's home folder. */
export function expandTilde(path: string, home: string): string {
  return path.replace(sep === '\\' ? /^~(?=[\\/]|$)/ : /^~(?=\/|$)/, () => home);
}

/** Returns the form in which a path is stored. Returns an empty or missing path unchanged. */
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
 * Matches the positions in a text where a path may begin. A path may follow a compiler option (`-I/home/ann/include`)
 * or an escaped line break in JSON. It must not be the middle of a longer path.
 */
const BEFORE_A_PATH = String.raw`(?<=^|[^\w.-]|(?:^|[^\w.-])-[A-Za-z]|\\[nrt])`;

/** Replaces the home folder with "~" everywhere in the text. */
export function shortenHomePaths(text: string): string {
  const home = homedir();
  const names = [...new Set([home, normalizePath(home)])].map(escapeRegex).join('|');
  // The home folder may be followed by the dot at the end of a sentence, but not by a dot inside a longer name, such as
  // "/home/ann.old".
  return text.replace(new RegExp(String.raw`${BEFORE_A_PATH}(${names})(?![\w-]|\.[\w-])`, 'g'), '~');
}

/** Replaces backslashes with "/", on every platform. */
export function normalizePath(path: string): string {
  return path.replaceAll('\\', '/');
}

/**
 * Whether the name can only mean an entry directly inside a folder, so that it cannot lead to another folder. Check
 * this before you build a path from a name that comes from outside.
 */
export function isEntryName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name);
}
