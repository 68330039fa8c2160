import { isAbsolute } from 'node:path';
import { findHiddenCommand } from './expansions.ts';
import { isRunByPrograms } from './planted-code.ts';
import type { BashRejectionReason } from './rejection.ts';
import type { Redirection, Script, Shell } from './syntax.ts';
import { readWord } from './words.ts';

export interface JudgementOptions {
  /**
   * Returns whether output may be redirected to a file, which is true for the session's own folders. Receives only
   * absolute paths without variables or patterns. If this is set, `echo` and `printf` are allowed too, because they are
   * enough to write a text to a file.
   */
  mayWriteTo?: (path: string) => boolean;
  /** The folder in which the command runs. Some programs run commands from files in this folder. */
  cwd?: string;
  /** The shell that runs the command. The default is bash. */
  shell?: Shell;
}

// The numbers that the parser uses for operators.
const OPERATORS: Record<number, string> = {
  54: '>',
  55: '>>',
  56: '<',
  57: '<>',
  58: '<&',
  59: '>&',
  60: '>|',
  61: '<<',
  62: '<<-',
  63: '<<<',
  64: '&>',
  65: '&>>',
};

const EXPLANATIONS: Record<string, string> = {
  '>': 'overwrites file contents',
  '>>': 'appends to file',
  '>&': 'redirects file descriptors',
  '>|': 'forces overwrite (clobber)',
  '<<': 'here-document could inject arbitrary content',
};

export function judgeRedirection(
  redirection: Redirection,
  textOf: Script['textOf'],
  { mayWriteTo }: JudgementOptions,
): BashRejectionReason | null {
  const hidden = findHiddenCommand(redirection.Word, textOf);
  if (hidden) return { type: 'dangerous_substitution', ...hidden };

  const operator = OPERATORS[redirection.Op] ?? textOf(redirection);
  const { text: target, isExact } = readWord(redirection.Word, textOf);
  // `{name}<file` also sets the variable `name`, which can change what later commands do.
  const hasPlainDescriptor = redirection.N === null || /^\d+$/.test(redirection.N.Value);
  const isSafe =
    operator === '<' ||
    operator === '<&' ||
    target === '/dev/null' ||
    // PowerShell uses an unquoted `$null` to discard output. In quotes it is the name of a file.
    (target === '$null' && !isExact) ||
    (operator === '>&' && /^\d+$/.test(target)) ||
    ((operator === '>' || operator === '>>') &&
      isExact &&
      isAbsolute(target) &&
      !isRunByPrograms(target) &&
      mayWriteTo?.(target));
  if (isSafe && hasPlainDescriptor) return null;
  return {
    type: 'dangerous_operator',
    operator,
    explanation: EXPLANATIONS[operator] ?? `redirect operator "${operator}" modifies file I/O`,
  };
}
