import { isAbsolute } from 'node:path';
import { isRunByPrograms } from './planted-code.ts';
import type { PowerShellElement, PowerShellNode } from './powershell-syntax.ts';

/** Returns the file that a command or redirection writes to, or null if the path is uncertain or unsafe. */
export function extractPowerShellWriteTarget({ type, elements }: PowerShellNode): string | null {
  const target = type === 'FileRedirectionAst' ? elements[0] : findFileArgument(elements);
  const path = target?.type === 'StringConstantExpressionAst' ? target.detail : null;
  return path !== null && isAbsolute(path) && !/[*?[\]`]/.test(path) && !isRunByPrograms(path) ? path : null;
}

function findFileArgument([command, ...args]: PowerShellElement[]): PowerShellElement | undefined {
  if (!/^(?:out-file|set-content|add-content)$/i.test(command?.detail ?? '')) return undefined;
  let target: PowerShellElement | undefined;
  for (let arg = args.shift(); arg; arg = args.shift()) {
    if (arg.type !== 'CommandParameterAst') target ??= arg;
    else if (/^-(?:filepath|path|literalpath)$/i.test(arg.text)) target = args.shift();
    else if (/^-(?:value|encoding|width)$/i.test(arg.text)) args.shift();
    else if (!/^-(?:append|force|noclobber|nonewline)$/i.test(arg.text)) return undefined;
  }
  return target;
}
