import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import type { Folders } from './folders.ts';
import { objectToGitFile } from './git-repository.ts';
import { noSafePattern } from './hints.ts';
import {
  asksVersion,
  commandsWithNames,
  HELP_PATTERNS,
  isHelper,
  objectToArguments,
  objectToHelp,
  skipGitSwitches,
} from './programs/index.ts';
import type { BashRejectionReason } from './rejection.ts';
import { objectToFolders } from './startup-files.ts';
import type { Word } from './words.ts';

type Patterns = MergedPermissionsConfig['readOnlyBashPatterns'];

/**
 * Judges a program with its arguments. A permission rule must allow the command. Some programs normally only read, but
 * can write a file or run another program if certain arguments are given. Such arguments are refused.
 */
export function judgeSimpleCommand(
  words: readonly Word[],
  patterns: Patterns,
  folders: Folders = [],
): BashRejectionReason | null {
  const [program, ...args] = words;
  const command = joinWords(words);
  if (!program || !isCertain(program, words.length)) return noSafePattern(command, patterns);

  const parts = commandsWithNames(words);
  if (parts?.every((part) => judgeSimpleCommand(part, patterns, folders) === null)) return null;
  const refuse = (objection: string): BashRejectionReason => ({
    type: 'no_safe_pattern',
    command,
    relevantPatterns: [],
    objection,
  });
  const toGitFile = objectToGitFile(program.text, args, folders);
  if (toGitFile) return refuse(toGitFile);
  if (patterns.some((pattern) => describesAll(command, pattern))) return null;
  const toFolders = objectToFolders(program.text, args, folders);
  if (toFolders) return refuse(toFolders);
  const judgedArgs = program.text === 'git' ? skipGitSwitches(args) : args;
  if (isHelper(program.text, judgedArgs)) return null;
  // Where the rules allow no `--help`, the program may treat it as an ordinary text, and `--version` too.
  if (asksVersion(program.text, args) && patterns.some(({ source }) => HELP_PATTERNS.has(source))) return null;
  const judged = joinWords([program, ...judgedArgs]);
  const objections: string[] = [];
  for (const pattern of patterns) {
    if (!isMeantFor(program.text, judged, pattern)) continue;
    const objection = HELP_PATTERNS.has(pattern.source)
      ? objectToHelp(program.text, args)
      : objectToArguments(program.text, judgedArgs);
    if (!objection) return null;
    objections.push(objection);
  }
  const objection = objections[0] ?? objectToArguments(program.text, judgedArgs);
  return objection ? refuse(objection) : noSafePattern(command, patterns);
}

/** Checks whether the first word certainly names the program that runs. It must not contain a space or a variable. */
function isCertain(program: Word, wordCount: number): boolean {
  // A variable without other words, such as `$PSVersionTable`, is accepted because PowerShell only prints its value.
  // `$x rm` is not accepted, because bash runs `rm` if the variable is empty.
  if (wordCount === 1 && /^\$\w+(?::\w+)?(?:\.\w+)*$/.test(program.text)) return true;
  return program.isExact && !/\s/.test(program.text);
}

/**
 * Checks for a permission rule that describes the whole command, from `^` to `$`. The user wrote it for exactly this
 * command, so the arguments need no other check.
 */
function describesAll(command: string, { regex, source }: Patterns[number]): boolean {
  return source.startsWith('^') && source.endsWith('$') && regex.exec(command)?.[0] === command;
}

function isMeantFor(program: string, command: string, { regex, source }: Patterns[number]): boolean {
  const isCmdlet = /^[a-z]+-[a-z]+$/i.test(program);
  const expression = isCmdlet ? new RegExp(source, 'i') : regex;
  if (!expression.test(command)) return false;
  // `file-rename x` and `ls/../rm x` match the rules `^file\b` and `^ls\b`, but these rules are meant for the programs
  // `file` and `ls`. So such a match does not count.
  const beginning = /^\w+(?=\W)/.exec(program)?.[0];
  const other = beginning === undefined ? undefined : beginning + command.slice(program.length);
  return other === undefined || HELP_PATTERNS.has(source) || !expression.test(other);
}

function joinWords(words: readonly Word[]): string {
  return words.map(({ text }) => text).join(' ');
}
