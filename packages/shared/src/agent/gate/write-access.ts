import { basename, dirname, isAbsolute, join, normalize, relative } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { followLinks, normalizePath, paths } from '../../utils/index.ts';
import { isRunByPrograms } from '../commands/index.ts';
import type { SessionContext } from './tool-call.ts';

// Decides which files may be written in Explore mode. If a path is a link, the checks apply to the file to which the
// link leads.

/**
 * The file types that are allowed in a session's own folders. Code and settings are not allowed, because a program
 * could run or follow them later.
 */
const DOCUMENT = new RegExp(
  `\\.(?:${[
    'adoc|bib|css|diff|docx|dot|html?|ics|ipynb|log|md|mmd|patch|pdf|png|po|pptx|puml|rst|rtf|srt|svg|tex|txt|vcf|vtt',
    'csv|geojson|jsonl?|ndjson|parquet|sql|toml|tsv|xlsx|xml|ya?ml',
  ].join('|')})$`,
  'i',
);

export function isInSession(path: string, session: SessionContext): boolean {
  return pathInSession(path, session) !== null;
}

export function mayWriteInSession(path: string, session: SessionContext): boolean {
  const file = pathInSession(path, session);
  return file !== null && DOCUMENT.test(file) && !/\/\./.test(file) && !isCodeOrSettings(file);
}

/**
 * Checks whether one of the user's patterns for allowed paths matches the file. For a file with code or settings, the
 * pattern must itself name such files: `*.py` allows `a.py`, but `**` does not.
 */
export function matchesAllowedWritePath(path: string, patterns: readonly string[]): boolean {
  const file = paths.findFile(path);
  if (file === null) return false;
  const matching = patterns.filter((pattern) => globToRegex(pattern).test(normalizePath(file)));
  return matching.some((pattern) => isCodeOrSettings(pattern) || !isCodeOrSettings(file));
}

const AGENT_FILE = new RegExp(
  '(?:^|/)(?:\\.git/.*|' +
    '(?:(?:agent|claude-settings|config|config-defaults|goals|hooks|permissions(?:/default)?|preferences)\\.json|' +
    '(?:message-queue|session)\\.jsonl)[\\s.:/]*)$',
  'i',
);

/**
 * Checks for a file that can change what agents do, such as `permissions.json` or `hooks.json`. "Always allow" never
 * covers such a file.
 */
function controlsAgents(path: string): boolean {
  return AGENT_FILE.test(normalizePath(normalize(path)));
}

/**
 * Returns the folder in which "always allow" covers later writes. This is the working folder, or the file's own folder
 * if the file is elsewhere. For a hidden file, returns only the file itself, because it usually contains settings for a
 * program. Null means that the user is asked every time.
 */
export function coverageOfWrite(path: string, { workingDirectory }: SessionContext): string | null {
  const file = paths.findFile(path);
  if (file === null || controlsAgents(path) || controlsAgents(file)) return null;
  const workingFolder = workingDirectory ? paths.findFile(workingDirectory) : null;
  const folder = workingFolder && pathStartsWith(file, workingFolder) ? workingFolder : dirname(file);
  return /(?:^|\/)\./.test(normalizePath(relative(folder, file))) ? file : folder;
}

const BUILD_FILE = new RegExp(
  `^(?:${[
    '(?:deno|nx|package|project|turbo|.*config)\\.json|(?:build|pom)\\.xml|(?:cmakelists|.*requirements.*)\\.txt',
    '(?:bunfig|cargo|mise|pixi|poetry|pyproject|rust-toolchain|uv|.*config)\\.toml',
    '(?:.*compose.*|buildspec|lefthook|pnpm-workspace|skaffold|taskfile|.*(?:config|pipelines?))\\.ya?ml',
  ].join('|')})$`,
  'i',
);

function isCodeOrSettings(path: string): boolean {
  return isRunByPrograms(path) || BUILD_FILE.test(basename(path)) || controlsAgents(path);
}

/** Returns the part of the path after the session's folder, starting with "/", or null for a path outside of it. */
function pathInSession(path: string, { plansFolderPath, dataFolderPath }: SessionContext): string | null {
  const file = paths.findFile(path);
  if (file === null) return null;
  // Follows only the links that lead to the session. In a session from a stranger, `data` itself could be a link to the
  // user's documents.
  const sessionFolder = paths.findFile(dirname(dataFolderPath)) ?? dirname(dataFolderPath);
  const root = [plansFolderPath, dataFolderPath]
    .map((path) => join(sessionFolder, basename(path)))
    .find((folder) => pathStartsWith(file, folder));
  return root ? normalizePath(file.slice(root.length)) : null;
}

/** `**` matches any text, `*` any text without "/", and `?` one character. */
function globToRegex(glob: string): RegExp {
  const pattern = normalizePath(paths.expandTilde(glob));
  // The folder before the first wildcard may be a link, so it is replaced by the link's target.
  const [folder = ''] = /^[^*?]*(?=\/|$)/.exec(pattern) ?? [];
  const realFolder = (isAbsolute(folder) && followLinks(folder)) || folder;
  const source = (normalizePath(realFolder) + pattern.slice(folder.length))
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replace(/\*\*|\*|\?/g, (wildcard) => ({ '**': '.*', '*': '[^/]*' })[wildcard] ?? '.');
  return new RegExp(`^${source}$`, process.platform === 'win32' ? 'i' : '');
}
