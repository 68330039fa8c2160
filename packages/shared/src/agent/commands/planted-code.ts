import { isOrderFile } from './folder-orders.ts';

/**
 * Whether reading programs take orders from a file of this name in the folder where they run: `git log` runs what a
 * repository's configuration names, `python -m json.tool` loads a `json.py`. In Explore mode no such file may be written,
 * not even into the session's own folders: the next command could run it.
 */
export function isRunByPrograms(path: string): boolean {
  return path
    .split(/[/\\]/)
    .map((name) => name.replace(NOT_IN_NAMES, ''))
    .some((name) => RUN_BY_PROGRAMS.test(name) || isOrderFile(name));
}

// To Windows `HEAD.` and `HEAD::$DATA` are HEAD, and macOS does not see characters without a width.
const NOT_IN_NAMES = /[\u200b-\u200f\u202a-\u202e\u206a-\u206f\ufeff]|[. ]+$|:.*$/gs;

const RUN_BY_PROGRAMS = new RegExp(
  `^(?:${[
    '\\.git|HEAD', // no repository without a HEAD, also a bare one
    '\\.pnp\\..*',
    '.*\\.(?:py\\w*|so|dylib|dll)',
    '-.*', // a switch for the program that gets `*`
  ].join('|')})$`,
  'i',
);
