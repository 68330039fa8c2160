import { is, parse } from '../../commands/syntax.ts';
import { readWord } from '../../commands/words.ts';

/** A shell command that only prints a file or some of its lines. */
export interface ReadCommandInfo {
  filePath: string;
  /** The first line of a file has the number 1. */
  startLine?: number;
  endLine?: number;
  originalCommand: string;
}

const SHELL_EXECUTABLES = ['/bin/zsh', '/bin/bash', '/bin/sh', 'zsh', 'bash', 'sh'];

/**
 * Returns the file that a command prints, or null if the command does anything else. The result decides only how the
 * command is displayed, never whether it may run.
 */
export function parseReadCommand(command: string): ReadCommandInfo | null {
  const [program, ...args] = wordsOf(command);
  if (program === undefined) return null;
  const inner = SHELL_EXECUTABLES.includes(program) && getInnerCommand(args);
  const read = inner ? parseReadCommand(inner) : parseDirectReadCommand(program, args);
  return read && { ...read, originalCommand: command };
}

/**
 * Returns the words of a single simple command. Empty for anything else, and when a word contains something that only
 * the shell can expand.
 */
function wordsOf(command: string): string[] {
  try {
    const { statements, textOf } = parse(command);
    const [statement, ...others] = statements;
    if (!statement?.Cmd || others.length > 0 || !is(statement.Cmd, 'CallExpr')) return [];
    // `cat a > b` writes a file, so it is not shown as reading. A redirection of the error messages, as in
    // `2>/dev/null`, is allowed.
    if (!statement.Redirs.every(({ N: descriptor }) => descriptor?.Value === '2')) return [];
    const words = statement.Cmd.Args.map((word) => readWord(word, textOf));
    return words.every(({ isExact }) => isExact) ? words.map(({ text }) => text) : [];
  } catch {
    return []; // not valid bash
  }
}

/** Returns the inner command of a call like `bash -lc 'cat notes.txt'`. */
function getInnerCommand(args: string[]): string | undefined {
  const index = args.findIndex((arg) => !arg.startsWith('-'));
  return args.slice(0, index).some((arg) => /^-\w*c$/.test(arg)) ? args[index] : undefined;
}

function parseDirectReadCommand(program: string, args: string[]): Omit<ReadCommandInfo, 'originalCommand'> | null {
  const filePath = args.at(-1);
  if (filePath === undefined || filePath.startsWith('-')) return null;
  const options = args.slice(0, -1).join(' ');
  if (program === 'cat') return options ? null : { filePath };
  if (program === 'sed') {
    const [, start, end = start] = /^-n (\d+)(?:,(\d+))?p$/.exec(options) ?? [];
    return start ? { filePath, startLine: Number(start), endLine: Number(end) } : null;
  }
  const count = /^-(?:n )?(\d+)$/.exec(options)?.[1];
  if (count === undefined) return null;
  if (program === 'head') return { filePath, startLine: 1, endLine: Number(count) };
  return program === 'tail' ? { filePath } : null;
}
