import { isStartupFile } from './startup-files.ts';

/**
 * Checks whether programs that only read would run code from a file of this name in their folder. `git log` runs
 * programs from a repository's configuration, and `python -m json.tool` loads a file `json.py`. In Explore mode such
 * files may not be written, not even to the session's own folders, because the next command could run them.
 */
export function isRunByPrograms(path: string): boolean {
  return path
    .split(/[/\\]/)
    .map((name) => name.replace(NOT_IN_NAMES, ''))
    .some((name) => RUN_BY_PROGRAMS.test(name) || isStartupFile(name));
}

// Matches the parts of a name that a system ignores, so that a file cannot hide behind them. Windows treats `HEAD.` and
// `HEAD::$DATA` as `HEAD`, and macOS ignores characters without a width.
const NOT_IN_NAMES = /[\u200b-\u200f\u202a-\u202e\u206a-\u206f\ufeff]|[. ]+$|:.*$/gs;

const RUN_BY_PROGRAMS = new RegExp(
  `^(?:${[
    '\\.git|HEAD', // every repository contains a file HEAD, even one that is not named .git
    '\\.pnp\\..*',
    '.*\\.(?:py\\w*|so|dylib|dll)',
    '-.*', // when `*` is expanded, a program reads this name as a switch
  ].join('|')})$`,
  'i',
);
