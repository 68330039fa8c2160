import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { getPowerShellRejectionReason } from './powershell.ts';
import type { JudgementOptions } from './redirections.ts';
import type { BashRejectionReason } from './rejection.ts';
import { validateBashCommand } from './script.ts';

/** Returns the reason why a command may not run in Explore mode, or null if it only reads. */
export function getBashRejectionReason(
  command: string,
  config: MergedPermissionsConfig,
  options: JudgementOptions = {},
): BashRejectionReason | null {
  if (command.includes('\0')) {
    return { type: 'control_char', char: '\\0', explanation: 'Null byte can truncate strings unexpectedly' };
  }
  if (options.shell === 'powershell') return getPowerShellRejectionReason(command, config, options);
  // The parser treats a carriage return (CR) as a space, but for the shell it is part of a word. If a line ends with a
  // backslash and CR, the parser joins it with the next line, but the shell runs the next line as a command of its own.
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
