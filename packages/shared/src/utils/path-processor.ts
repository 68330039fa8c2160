import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, normalize, resolve, sep } from 'node:path';
import { normalizePathForComparison, pathStartsWith } from '@zorva-agent/core/utils';
import { getContentType, matchesPath, type ContentType } from './content-type.ts';
import { followLinks, isProcessLink } from './links.ts';
import { expandPath, expandTilde, normalizePath, toPortablePath } from './paths.ts';

const CONFIG_FILE_PATTERNS = [
  /\.zorva-agent\/.+\/(config|permissions|theme|guide|labels|statuses)\.json$/,
  /\.zorva-agent\/(config|preferences)\.json$/,
  /\.zorva-agent\/.+\/SKILL\.md$/,
  /(package\.json|tsconfig\.json|\.(eslintrc|prettierrc)(\.json)?|pyproject\.toml|Cargo\.toml)$/,
  /\.env(\.[^/]+)?$/,
];

/**
 * Decides which file a path means. The permission checks, the file tools of the runtimes and the pages all use this
 * class, so that they agree.
 */
export class PathProcessor {
  readonly #homeDir: string | undefined;

  constructor({ homeDir }: { homeDir?: string } = {}) {
    this.#homeDir = homeDir;
  }

  /**
   * Returns the file that a program opens for this path. Follows symbolic links. The file need not exist. Returns null
   * for a relative path, and if another program could open a different file.
   */
  findFile(path: string): string | null {
    const written = this.expandTilde(path);
    if (!isAbsolute(written) || (sep === '\\' && isReadTwoWaysByWindows(written))) return null;
    const [file, other] = this.findFiles(written);
    // On Linux and macOS, a backslash is an ordinary character of a name. The patterns of permission rules would treat
    // it as a separator, so such a file is refused.
    if (file === undefined || other !== undefined || (sep === '/' && file.includes('\\'))) return null;
    return isProcessLink(file) ? null : file;
  }

  /**
   * Returns the files that programs can open for an absolute path. There are several if programs read the path
   * differently, and none if its links form a circle.
   */
  findFiles(path: string): string[] {
    return [...new Set(this.getReadings(path).flatMap((reading) => followLinks(reading) ?? []))];
  }

  /**
   * Returns the paths that programs can make of an absolute path before they open it. A shell follows a link before it
   * applies "..". A file tool applies ".." first, and also trims the path and normalizes its characters.
   */
  getReadings(path: string): string[] {
    return [...new Set([path, normalize(path.trim().normalize('NFC'))])];
  }

  expandPath(path: string, baseFolder?: string): string {
    return expandPath(path, baseFolder);
  }

  /**
   * Expands "~" at the start, which means the user's own home folder. Does not expand "~bob", because only a shell can
   * find that folder, and does not expand variables.
   */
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

/** The processor for the home folder of the user who runs the application. */
export const paths = new PathProcessor();

/**
 * Whether Windows may open a different file than the path says. For example, "a.txt." opens "a.txt", "a.txt:b" opens a
 * hidden part of "a.txt", and "nul.txt" opens a device. Paths that begin with `\\?\` count too, because Windows does
 * not interpret them.
 */
export function isReadTwoWaysByWindows(path: string): boolean {
  return /^[\\/]{2}[?.][\\/]|(?<!^[a-z]):|[^\\/. ][. ]+(?=[\\/]|$)|[\\/](?:aux|con|nul|prn|com\d|lpt\d)(?:\.[^\\/]*)?$/i.test(
    path,
  );
}
