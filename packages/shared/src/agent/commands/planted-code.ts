import { isStartupFile } from './startup-files.ts';

/**
 * Checks whether a program that normally only reads would run code from a file of this name. For example, `git log`
 * runs programs from a repository's configuration, and `python -m json.tool` loads a file `json.py`. In Explore mode,
 * an agent may not create such a file, not even in the session's own folders, because its next command could run the
 * code.
 */
export function isRunByPrograms(path: string): boolean {
  return path
    .split(/[/\\]/)
    .map((name) => name.replace(NOT_IN_NAMES, ''))
    .some((name) => RUN_BY_PROGRAMS.test(name) || isStartupFile(name));
}

// Matches the parts of a file name that the system ignores. They are removed before the check, because Windows treats
// `HEAD.` and `HEAD::$DATA` as `HEAD`, and macOS ignores characters without a width.
const NOT_IN_NAMES = /[\u200b-\u200f\u202a-\u202e\u206a-\u206f\ufeff]|[. ]+$|:.*$/gs;

const RUN_BY_PROGRAMS = new RegExp(
  `^(?:${[
    '\\.git|HEAD', // git can use any folder with a file HEAD as a repository
    '\\.pnp\\..*',
    '.*\\.(?:py\\w*|so|dylib|dll)',
    '-.*', // if the shell expands `*` to this name, the program reads it as a switch
  ].join('|')})$`,
  'i',
);
