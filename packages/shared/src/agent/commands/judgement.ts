import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { getPowerShellRejectionReason } from './powershell.ts';
import type { JudgementOptions } from './redirections.ts';
import type { BashRejectionReason } from './rejection.ts';
import { validateBashCommand } from './script.ts';

/** Null for a command that only reads and may run in Explore mode. */
export function getBashRejectionReason(
  command: string,
  config: MergedPermissionsConfig,
  options: JudgementOptions = {},
): BashRejectionReason | null {
  if (command.includes('\0')) {
    return { type: 'control_char', char: '\\0', explanation: 'Null byte can truncate strings unexpectedly' };
  }
  if (options.shell === 'powershell') return getPowerShellRejectionReason(command, config, options);
  // To the parser a blank, to the shell a letter: after a backslash it hides the end of a command.
  if (command.includes('\r')) {
    return { type: 'control_char', char: '\\r', explanation: 'End lines with a line feed alone' };
  }
  if (process.platform === 'win32' && looksLikeCmdBuiltin(command)) {
    return {
      type: 'parse_error',
      error:
        'Windows CMD syntax (if/for/set/copy/move) is not supported in Explore mode. Use PowerShell equivalents or bash commands instead.',
    };
  }
  return validateBashCommand(command, config, options);
}

function looksLikeCmdBuiltin(command: string): boolean {
  return /^\s*(?:if\s+(?:not\s+)?exist|for\s+\/[a-z]|set\s+\w+=|(?:copy|move|ren|rename|del|erase|rd|rmdir|md|assoc|ftype)\s)\b/i.test(
    command,
  );
}
