/*
 * Expands, compares and classifies paths, mostly by handing them to `node:path` or shared helpers.
 * The home folder is the only state, and only `expandTilde` and `getHomeDir` use it: `expandPath`
 * and `isConfigFile` rely on the shared `expandPath`, which does not receive it.
 */
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import { normalizePathForComparison, pathStartsWith } from '@zorva-agent/core/utils';
import { expandPath, normalizePath, toPortablePath } from '../../utils/index.ts';
import { getContentType, matchesPath, type ContentType } from './config-validator.ts';

/**
 * The first pattern needs at least one folder below `.zorva-agent`, so a config.json directly
 * inside it is matched by the second.
 */
const CONFIG_FILE_PATTERNS = [
  /\.zorva-agent\/.+\/(config|permissions|theme|guide|labels|statuses)\.json$/,
  /\.zorva-agent\/(config|preferences)\.json$/,
  /\.zorva-agent\/.+\/SKILL\.md$/,
  /(package\.json|tsconfig\.json|\.(eslintrc|prettierrc)(\.json)?|pyproject\.toml|Cargo\.toml)$/,
  /\.env(\.[^/]+)?$/,
];

/** Paths as they are written. It follows no link, so it is not what a permission is decided by: that is `gate`. */
export class PathProcessor {
  readonly #homeDir: string;

  constructor({ homeDir = homedir() }: { homeDir?: string } = {}) {
    this.#homeDir = homeDir;
  }

  expandPath(path: string, baseFolder?: string): string {
    return expandPath(path, baseFolder);
  }

  /** Only the user's own "~", and no variables. */
  expandTilde(path: string): string {
    // The lookahead leaves "~bob/a" alone. The replacement is a function, so that "$&" in a
    // folder's name stays literal.
    return path.replace(/^~(?=\/|$)/, () => this.#homeDir);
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
    // Resolving first removes "..", so "../a" is compared as a sibling of the current folder.
    return pathStartsWith(resolve(file), resolve(folder));
  }

  /** One of the application's, or a usual one of a project. */
  isConfigFile(path: string): boolean {
    // Expands before resolving, because `resolve` would take "~" for an ordinary folder name.
    return matchesPath(CONFIG_FILE_PATTERNS, resolve(expandPath(path)));
  }

  getConfigPatterns(): RegExp[] {
    // A copy, so that a caller cannot add or remove patterns here.
    return [...CONFIG_FILE_PATTERNS];
  }

  getConfigType(path: string): ContentType | 'env' | 'md' | null {
    const name = basename(path).toLowerCase();
    // A name such as "tsconfig.jsonc" skips this lookup and ends as null, while ".env.local" finds
    // no type here and becomes 'env' below.
    const type = name.endsWith('.jsonc') ? null : getContentType(name);
    if (type) return type;
    if (name.startsWith('.env')) return 'env';
    return name.endsWith('.md') ? 'md' : null;
  }

  getHomeDir(): string {
    return this.#homeDir;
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
