import { realpathSync } from 'node:fs';
import { isAbsolute, posix, resolve } from 'node:path';
import { isRecord, pathStartsWith } from '@zorva-agent/core/utils';
import { normalizePath } from '../../utils/index.ts';
import { possibleTexts, toRegex } from '../commands/index.ts';

/**
 * Adjusts the globs of a `Glob` or `Grep` call, so that they apply to the searched folder. The runtime's search program
 * compares a glob that contains a slash, such as `src/*.ts`, with paths below the shell's folder, and so finds nothing in
 * another folder. Returns undefined if nothing has to change.
 */
export function applyGlobs(toolName: string, input: unknown, cwd: string): Record<string, unknown> | undefined {
  if (!isRecord(input)) return undefined;
  const { path, pattern, glob } = input;
  const folder = resolve(cwd, typeof path === 'string' ? path : '');
  if (toolName === 'Glob' && typeof pattern === 'string') {
    // The runtime searches an absolute pattern in the folder before its first wildcard.
    const searched = isAbsolute(pattern) ? (/^[^*?[{]*(?=[\\/])/.exec(pattern)?.[0] ?? '') : undefined;
    const rest = searched === undefined ? pattern : pattern.slice(searched.length + 1);
    const applied = applyTo(searched ?? folder, rest, cwd);
    if (applied !== rest) return { ...input, path: searched === '' ? '/' : (searched ?? path), pattern: applied };
  }
  if (toolName === 'Grep' && typeof glob === 'string') {
    // The runtime separates several globs in the same way.
    const globs = glob.split(/\s+/).flatMap((part) => (/\{.*\}/.test(part) ? part : part.split(',')));
    const applied = globs.map((each) =>
      each.startsWith('!') ? `!${applyTo(folder, each.slice(1), cwd)}` : applyTo(folder, each, cwd),
    );
    if (applied.join() !== globs.join()) return { ...input, glob: applied.join(' ') };
  }
  return undefined;
}

/** Returns a glob that finds from the shell's folder what the given glob means in the searched folder. */
function applyTo(folder: string, glob: string, cwd: string): string {
  if (!/\/./.test(glob) || glob.startsWith('**/')) return glob; // It applies to every folder.
  const shellFolder = normalizePath(realpathSync(cwd));
  // Separators and wildcards in the folder's name match any character.
  const place = normalizePath(folder).replace(/[\s,*?[\]{}!]/g, '?');
  const partsOf = (path: string) => posix.join('/', path).split('/').slice(1);
  // The search program compares files below the shell's folder by their relative path, and others by their whole path.
  const relative = (text: string) => below(partsOf(shellFolder), partsOf(`${place}/${text}`));
  const whole = (text: string) => `**/${partsOf(`${place}/${text}`).join('/')}`;
  if (pathStartsWith(folder, shellFolder)) return relative(glob) ?? glob;
  if (!pathStartsWith(shellFolder, folder)) return whole(glob);
  // Writes out choices such as `{a,b}`, because the returned glob is itself a choice, which cannot contain others.
  const texts = possibleTexts(glob, new Map()).flatMap((text) => [whole(text), relative(text) ?? []].flat());
  return `{${texts.map((text) => text.replaceAll(',', '?')).join()}}`;
}

/** Returns the part of a path pattern that remains below a folder, or undefined if the pattern leads elsewhere. */
function below([name, ...names]: string[], [first, ...rest]: string[]): string | undefined {
  if (name === undefined || first === '**') return [first, ...rest].join('/');
  return rest.length > 0 && toRegex(first ?? '').test(name) ? below(names, rest) : undefined;
}
