import { isAbsolute } from 'node:path';
import { findHiddenCommand } from './expansions.ts';
import { isRunByPrograms } from './planted-code.ts';
import type { BashRejectionReason } from './rejection.ts';
import type { Redirection, Script } from './syntax.ts';
import { readWord } from './words.ts';

/** "bash" stands for zsh and sh, too. */
export type Shell = 'bash' | 'powershell';

export interface JudgementOptions {
  /**
   * Says whether output may be redirected into a file: the session's own folders. It gets absolute paths without any
   * expansion. `echo` and `printf` pass too then, as the only commands that a text needs to get into a file.
   */
  mayWriteTo?: (path: string) => boolean;
  /** Where the command runs. Some programs take orders from the files there. */
  cwd?: string;
  /** What runs the command; bash when it is absent. The same text can mean two things to them. */
  shell?: Shell;
}

// The parser's numbers.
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
  // `{name}<file` gives the variable a value.
  const hasPlainDescriptor = redirection.N === null || /^\d+$/.test(redirection.N.Value);
  const isSafe =
    operator === '<' ||
    operator === '<&' ||
    target === '/dev/null' ||
    // PowerShell's way to throw output away. In quotes it would be a file of this name.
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
