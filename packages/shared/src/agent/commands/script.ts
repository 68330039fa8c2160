/*
 * Decides whether a bash script may run: null lets it pass, and the first objection found refuses
 * it. The source is parsed into statements, and judgeStatement recurses through pipes, `&&` lists,
 * subshells and blocks down to simple commands, whose assignments, expansions and redirections are
 * checked before the command as a whole. One context object travels through this walk and changes
 * on the way, so statements must be judged in source order. Syntax that no branch handles is
 * refused.
 */
import { reasonOf } from '@zorva-agent/core/utils';
import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { createLogger } from '../../utils/index.ts';
import { findHiddenCommand } from './expansions.ts';
import { foldersAfter, type Folders } from './folders.ts';
import { noSafePattern } from './hints.ts';
import { judgeRedirection, type JudgementOptions } from './redirections.ts';
import type { BashRejectionReason } from './rejection.ts';
import { judgeSimpleCommand } from './simple-command.ts';
import { is, kindOf, parse, type Assignment, type Node, type Script, type Statement } from './syntax.ts';
import { steersPrograms } from './variables.ts';
import { readWord, type Word } from './words.ts';

const log = createLogger('agent');

interface Context {
  patterns: MergedPermissionsConfig['readOnlyBashPatterns'];
  options: JudgementOptions;
  textOf: Script['textOf'];
  /** The number of commands and words so far. */
  size: number;
  /**
   * Replaced at each simple command that gets as far as its words, so a later command is judged in
   * the folders that earlier ones lead to.
   */
  folders: Folders;
}

/**
 * The most commands and words that a script may have. Judging a longer script would block the application for seconds.
 */
const MAX_SIZE = 2000;

/** Returns the first reason not to run a bash script, or null. */
export function validateBashCommand(
  source: string,
  { readOnlyBashPatterns: patterns }: MergedPermissionsConfig,
  options: JudgementOptions,
): BashRejectionReason | null {
  // Judging happens inside the `try` as well, so an exception from a check refuses the script
  // instead of letting it through.
  try {
    const { statements, textOf } = parse(source);
    const context = { patterns, options, textOf, size: 0, folders: options.cwd === undefined ? [] : [options.cwd] };
    return firstOf(statements, (statement) => judgeStatement(statement, context));
  } catch (error) {
    log.debug('Not a shell script:', error);
    return { type: 'parse_error', error: reasonOf(error) };
  }
}

function judgeStatement(statement: Statement, context: Context): BashRejectionReason | null {
  if (statement.Background || statement.Coprocess) {
    return {
      type: 'dangerous_operator',
      operator: '&',
      explanation: 'Background execution (&) runs commands asynchronously which could hide malicious activity',
    };
  }
  const { Cmd: command, Redirs: redirections } = statement;
  const judgeRedirections = () =>
    firstOf(redirections, (redirection) => judgeRedirection(redirection, context.textOf, context.options));
  const judge = (inner: Statement) => judgeStatement(inner, context);

  if (!command) return judgeRedirections();
  // Both sides must pass. The left one goes first, because it may change `context.folders` for the
  // right one.
  if (is(command, 'BinaryCmd')) return judgeRedirections() ?? judge(command.X) ?? judge(command.Y);
  if (is(command, 'Subshell') || is(command, 'Block')) return judgeRedirections() ?? firstOf(command.Stmts, judge);
  // Loops, conditions and function definitions end here. Another kind of syntax stays refused
  // until a branch handles it.
  if (!is(command, 'CallExpr')) {
    return { type: 'parse_error', error: `${kindOf(command)} is not judged: write single commands` };
  }

  const { textOf, patterns, options } = context;
  const { Assigns: assignments, Args: args } = command;
  // `ls -la src` adds 1 + 3 = 4, so 500 such commands reach exactly 2000 and still pass, while one
  // more is refused.
  context.size += 1 + args.length;
  if (context.size > MAX_SIZE) return { type: 'parse_error', error: 'it is too long: split it' };
  const reason =
    firstOf(assignments, (assignment) => judgeAssignment(assignment, textOf)) ??
    firstOf(args, (word) => judgeExpansions(word, textOf)) ??
    judgeRedirections();
  if (reason) return reason;
  const words = args.map((word) => readWord(word, textOf));
  if (words.length === 0) return noSafePattern(textOf(command), patterns);
  context.folders = foldersAfter(words, context.folders);
  // The redirections have already passed at this point, so merely printing text needs no
  // permission rule if `mayWriteTo` is set.
  return options.mayWriteTo && onlyWritesText(words) ? null : judgeSimpleCommand(words, patterns, context.folders);
}

function judgeAssignment(assignment: Assignment, textOf: Script['textOf']): BashRejectionReason | null {
  const name = assignment.Name.Value;
  const value = assignment.Value ? readWord(assignment.Value, textOf) : undefined;
  if (steersPrograms(name, value ? value.text : '')) {
    const objection = `\`${name}\` can decide what else a program runs. Leave it out`;
    return { type: 'no_safe_pattern', command: textOf(assignment), relevantPatterns: [], objection };
  }
  return judgeExpansions(assignment, textOf);
}

function judgeExpansions(node: Node, textOf: Script['textOf']): BashRejectionReason | null {
  const hidden = findHiddenCommand(node, textOf);
  return hidden ? { type: 'dangerous_substitution', ...hidden } : null;
}

/**
 * Checks for an `echo` or `printf` that only prints text. With `-v`, or with `%n` in its format, `printf` also sets a
 * variable.
 */
function onlyWritesText([program, ...args]: Word[]): boolean {
  if (program?.text !== 'printf') return program?.text === 'echo';
  const format = args[0]?.text === '--' ? args[1] : args[0];
  // `%s\n` does not match, because `s` stands between `%` and `n`, but `%-5n` does. A missing or
  // inexact format also gives false, which only means that judgeSimpleCommand decides.
  return !!format?.isExact && !/^-v|%[\d.*#' +-]*n/.test(format.text);
}

function firstOf<T>(items: readonly T[], judge: (item: T) => BashRejectionReason | null): BashRejectionReason | null {
  for (const item of items) {
    const reason = judge(item);
    if (reason) return reason;
  }
  return null;
}
