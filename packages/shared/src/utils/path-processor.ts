import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, normalize, resolve, sep } from 'node:path';
import { normalizePathForComparison, pathStartsWith } from '@zorva-agent/core/utils';
import { getContentType, matchesPath, type ContentType } from './content-type.ts';
import { followLinks } from './links.ts';
import { expandPath, expandTilde, normalizePath, toPortablePath } from './paths.ts';

const CONFIG_FILE_PATTERNS = [
  /\.zorva-agent\/.+\/(config|permissions|theme|guide|labels|statuses)\.json$/,
  /\.zorva-agent\/(config|preferences)\.json$/,
  /\.zorva-agent\/.+\/SKILL\.md$/,
  /(package\.json|tsconfig\.json|\.(eslintrc|prettierrc)(\.json)?|pyproject\.toml|Cargo\.toml)$/,
  /\.env(\.[^/]+)?$/,
];

/** Says which file a path means: to the gate, to the runtimes' file tools and to the pages alike. */
export class PathProcessor {
  readonly #homeDir: string | undefined;

  constructor({ homeDir }: { homeDir?: string } = {}) {
    this.#homeDir = homeDir;
  }

  /**
   * The file that a tool reaches by this path, through any link; it need not exist. Null when that is not certain: for a
   * relative path, and where a tool and a shell would read it in two ways.
   */
  findFile(path: string): string | null {
    const written = this.expandTilde(path);
    // Where a backslash is a letter, it is a separator to the patterns.
    if (!isAbsolute(written) || (sep === '/' && written.includes('\\'))) return null;
    if (sep === '\\' && isReadTwoWaysByWindows(written)) return null;
    const file = followLinks(written);
    // The shell follows a link before it goes up by "..". A file tool goes up first, and trims and composes the path.
    return file === followLinks(normalize(written.trim().normalize('NFC'))) ? file : null;
  }

  expandPath(path: string, baseFolder?: string): string {
    return expandPath(path, baseFolder);
  }

  /** Only the user's own "~": who "~bob" is, only a shell knows. No variables. */
  expandTilde(path: string): string {
    return expandTilde(path, this.getHomeDir());
  }

  normalize(path: string): string {
    return normalizePath(path);
  }

  normalizeForComparison(path: string): string {
    return normalizePathForComparison(resolve(path));
  }

  toPortable(absolutePath: string): string {
    return toPortablePath(absolutePath);
  }

  isWithinDirectory(file: string, folder: string): boolean {
    return pathStartsWith(resolve(file), resolve(folder));
  }

  /** One of the application's, or a usual one of a project. */
  isConfigFile(path: string): boolean {
    return matchesPath(CONFIG_FILE_PATTERNS, resolve(expandPath(path)));
  }

  getConfigPatterns(): RegExp[] {
    return [...CONFIG_FILE_PATTERNS];
  }

  getConfigType(path: string): ContentType | 'env' | 'md' | null {
    const name = basename(path).toLowerCase();
    const type = name.endsWith('.jsonc') ? null : getContentType(name);
    if (type) return type;
    if (name.startsWith('.env')) return 'env';
    return name.endsWith('.md') ? 'md' : null;
  }

  getHomeDir(): string {
    return this.#homeDir ?? homedir();
  }

  getBasename(path: string): string {
    return basename(path);
  }

  getDirname(path: string): string {
    return dirname(path);
  }

  isAbsolute(path: string): boolean {
    return isAbsolute(path);
  }

  resolve(baseFolder: string, ...parts: string[]): string {
    return resolve(baseFolder, ...parts);
  }
}

/** For the user who runs the application. */
export const paths = new PathProcessor();

/**
 * Windows has more than one name for a file: it drops dots and blanks at the end of a name, takes what follows a colon for a
 * part of the file, and takes what begins with `\\?\` as it is written. `nul.txt` is a device.
 */
export function isReadTwoWaysByWindows(path: string): boolean {
  return /^[\\/]{2}[?.][\\/]|(?<!^[a-z]):|[^\\/. ][. ]+(?=[\\/]|$)|[\\/](?:aux|con|nul|prn|com\d|lpt\d)(?:\.[^\\/]*)?$/i.test(
    path,
  );
}
