import { basename, dirname, relative, resolve } from 'node:path';
import type { PermissionMode } from '@zorva-agent/core';
import { pathStartsWith } from '@zorva-agent/core/utils';
import {
  findGuardedRead,
  GuardedFiles,
  isOutsideGlobs,
  MAX_PATH_LENGTH,
  namesIn,
  type GuardedRead,
} from '../commands/index.ts';
import { askAbout } from './ask-mode.ts';
import { isScript } from './harmless-tools.ts';
import { explainGuardedRead } from './refusals.ts';
import {
  isWritingTool,
  shellOf,
  writeTargets,
  type SessionContext,
  type ToolCall,
  type ToolPermissionResult,
} from './tool-call.ts';

/**
 * Judges a call that would read secrets, such as the application's stored credentials. Explore mode refuses the call.
 * In every other mode, even in Allow All, the user must allow it. Returns null for any other call.
 */
export function judgeGuardedCall(
  call: ToolCall,
  session: SessionContext,
  mode: PermissionMode,
): ToolPermissionResult | null {
  const read = findGuardedCall(call, session, mode === 'safe');
  if (read === null) return null;
  return mode === 'safe' ? { kind: 'refuse', reason: explainGuardedRead(read) } : askAbout(call, session);
}

/** Returns the secrets that a call would read, or null. */
function findGuardedCall(call: ToolCall, session: SessionContext, isExplore: boolean): GuardedRead | null {
  const { name, input } = call;
  const cwd = session.cwd ?? session.workingDirectory ?? '/';
  const shell = shellOf(name);
  if (shell) return typeof input.command === 'string' ? findGuardedRead(input.command, shell, cwd, isExplore) : null;
  const files = new GuardedFiles(isExplore);
  const texts = isWritingTool(name) ? textsIn(writeTargets(call)) : textsIn(input);
  const folders = placesOf(input);
  // The stored credentials are a binary file. A search in a folder above them does not show their content, but reports
  // whether the content matches. So Explore mode refuses the search.
  const above = isExplore && isSearch(name) && folders.find((folder) => files.find(folder, cwd) !== null);
  if (above) return { kind: 'keys', words: above };
  const names = [
    ...texts.flatMap((text) => [text, pathOf(text.trim())]), // only some tools trim a path
    ...(typeof input.pattern === 'string' ? folders.map((folder) => `${folder}/${String(input.pattern)}`) : []),
    ...(isScript(call) ? texts.flatMap(namesIn) : []),
  ];
  const guarded = names.find((text) => isPath(text) && files.find(text, cwd) === 'file');
  if (guarded !== undefined) return { kind: 'keys', words: guarded };

  const shown = isSearch(name) ? folders : SHOWS_FILES.test(name) && !isScript(call) ? names : [];
  const found =
    shown.filter(isPath).flatMap((text) => files.findProjectKeys(text, cwd) ?? [])[0] ??
    // A search without a glob needs no check here, because `leaveOutProjectKeys` adds a glob that excludes the
    // project's keys.
    (isExplore && isSearch(name) && input.glob ? findSearchedKeys(input, cwd)[0] : undefined);
  return found === undefined ? null : { kind: 'project keys', words: name, file: found };
}

/** Tools that show files and run in Explore mode without a question. */
const SHOWS_FILES = /^(?:read|lsp|view_image|webfetch|read_?mcp_?resource(?:tool)?|mcp__.*)$/is;

function isSearch(name: string): boolean {
  return /^(?:grep|rg)$/i.test(name);
}

/**
 * Returns the files with a project's keys that a search would show. Hidden files such as `.env` count, because the
 * search tools of the runtimes include them.
 */
function findSearchedKeys(input: ToolCall['input'], cwd: string): string[] {
  const files = new GuardedFiles(true);
  const globs = typeof input.glob === 'string' ? input.glob.split(/[\s,]+(?![^{]*\})/) : [];
  return placesOf(input)
    .flatMap((folder) => files.listProjectKeys(folder, cwd))
    .filter((file) => isOutsideGlobs(globs, file) !== true && !isNamedIn(globs, globFor(file, input, cwd)));
}

/** Checks for the glob of `leaveOutProjectKeys`. Another glob beside it could let the file in again. */
function isNamedIn([glob = '', ...others]: readonly string[], path: string): boolean {
  const choice = /^!\*\*\/\{([^{}]*)\}$/.exec(glob)?.[1] ?? '';
  return others.length === 0 && choice.split(',').includes(path);
}

/**
 * Returns a glob for the file. It contains the file's folders if harmless files can have the same name, such as
 * `config.json`. This works only if the search begins above these folders.
 */
function globFor(file: string, input: ToolCall['input'], cwd: string): string {
  const name = basename(file);
  const above = dirname(dirname(dirname(file)));
  const isAbove = [cwd, ...placesOf(input).map((place) => resolve(cwd, place))].every((start) =>
    pathStartsWith(above, start),
  );
  const path = name.startsWith('.') || !isAbove ? name : relative(above, file).replaceAll('\\', '/');
  return path.replace(/[^\w./-]/gu, '?');
}

/**
 * Adds a glob to a search in Explore mode, so that the search skips a project's keys and need not be refused. Returns
 * the same input if there are no keys.
 */
export function leaveOutProjectKeys({ name, input }: ToolCall, cwd: string): ToolCall['input'] {
  const glob = typeof input.glob === 'string' ? input.glob : '';
  // The names of the files to exclude cannot be added to a glob with a slash, such as `!src/*`. They would then be
  // excluded in one folder only.
  if (!isSearch(name) || !/^(?:![^\s,{}/]+)?$/.test(glob)) return input;
  const names = new Set(findSearchedKeys(input, cwd).map((file) => globFor(file, input, cwd)));
  if (names.size === 0) return input;
  const choice = `{${[...(glob ? [glob.slice(1)] : []), ...names].join(',')}}`;
  // The search program applies a glob with a slash only to one folder, unless it begins with `**`.
  return { ...input, glob: choice.includes('/') ? `!**/${choice}` : `!${choice}` };
}

/** Returns the places in which a tool searches. One runtime sends several in `paths`. */
function placesOf({ path, paths }: ToolCall['input']): string[] {
  const places = textsIn([path, paths]).filter((place) => place !== '');
  return places.length > 0 ? places : ['.'];
}

/** Returns the path in a `file:` address, and any other text unchanged. */
function pathOf(text: string): string {
  if (!/^file:/i.test(text) || !URL.canParse(text)) return text;
  const { pathname } = new URL(text);
  try {
    return decodeURIComponent(pathname);
  } catch {
    return pathname; // a malformed address, which no file has
  }
}

/** Long texts are no paths, and searching for their files would take seconds. */
function isPath(text: string): boolean {
  return text !== '' && text.length <= MAX_PATH_LENGTH;
}

/** Returns every text in a tool's input, at any depth. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
