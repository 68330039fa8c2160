import { reasonOf } from '@zorva-agent/core/utils';
import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { noSafePattern } from './hints.ts';
import { parsePowerShell, type PowerShellElement, type PowerShellNode } from './powershell-syntax.ts';
import { writeTargetOf } from './powershell-writes.ts';
import type { JudgementOptions } from './redirections.ts';
import type { BashRejectionReason } from './rejection.ts';
import { judgeSimpleCommand } from './simple-command.ts';
import type { Word } from './words.ts';

/**
 * What speaks against a command that bash's rules let through, when it is PowerShell. Null when nothing does: at once
 * for a command without any PowerShell in it, and on a machine without PowerShell.
 */
export function getPowerShellRejectionReason(
  command: string,
  { readOnlyBashPatterns: patterns }: MergedPermissionsConfig,
  { mayWriteTo, isPowerShell }: JudgementOptions = {},
): BashRejectionReason | null {
  if (!isPowerShell && !BEGINS_WITH_CMDLET.test(command)) return null;
  let nodes: PowerShellNode[] | null;
  try {
    nodes = parsePowerShell(command);
  } catch (error) {
    return { type: 'parse_error', error: reasonOf(error) };
  }

  if (!nodes && isPowerShell) return { type: 'parse_error', error: 'PowerShell is not there to read the command' };

  const lastCommand = nodes?.findLast(({ type }) => type === 'CommandAst');
  for (const node of nodes ?? []) {
    // Of the commands only the last one may write: the others are read-only.
    const target = node.type !== 'CommandAst' || node === lastCommand ? writeTargetOf(node) : null;
    if (target !== null && mayWriteTo?.(target)) continue;
    const reason = node.type === 'CommandAst' ? judgeCommand(node, patterns) : judgeConstruct(node);
    if (reason) return reason;
  }
  return null;
}

const VERBS =
  'add|clear|compare|convertfrom|convertto|copy|disable|enable|export|find|foreach|format|get|group|import|install|' +
  'invoke|join|measure|move|new|out|pop|publish|push|read|register|remove|rename|resolve|restart|save|select|set|sort|' +
  'split|start|stop|tee|test|uninstall|unregister|update|where|write';

// Not anywhere in a command: "test-data" is a file as a rule, and PowerShell takes its time to start.
const BEGINS_WITH_CMDLET = new RegExp(
  String.raw`(?:^|[\n;|&({=])[ \t]*(?:[\w.]+\\)?(?:(?:${VERBS})-\w|(?:gci|gcm|gps|gsv|gjb)\b)`,
  'i',
);

function judgeConstruct({ type, text, detail, elements }: PowerShellNode): BashRejectionReason | null {
  switch (type) {
    case 'PipelineAst':
    case 'PipelineChainAst':
      return detail ? operator('&', 'Background execution (&) could hide malicious activity') : null;
    case 'AssignmentStatementAst':
      return operator('=', 'Variable assignment could modify state');
    case 'FileRedirectionAst': {
      const target = elements[0]?.text ?? 'unknown';
      if (/^(?:\$null|\/dev\/null)$/i.test(target)) return null;
      return operator('>', `File redirection to "${target}" writes to filesystem`);
    }
    case 'SubExpressionAst':
      return substitution('$()', `$(...) subexpression executes embedded commands (found: ${text})`);
    case 'ScriptBlockExpressionAst':
      return substitution('{ }', `Script block { } can execute arbitrary code (found: ${text})`);
    case 'InvokeMemberExpressionAst':
      if (READING_METHODS.has(detail.toLowerCase())) return null;
      return substitution('Invoke-Expression', `Method invocation could execute code (found: ${text})`);
    case 'ScriptBlockAst':
      return detail ? unsupported(detail) : null;
    default:
      return HARMLESS_CONSTRUCTS.has(type) ? null : unsupported(type);
  }
}

/** Of texts. In no class they change anything. */
const READING_METHODS = new Set(
  'tostring toupper tolower trim trimstart trimend split substring startswith endswith contains indexof'.split(' '),
);

// Missing here on purpose: a conversion (`[System.IO.StreamWriter]'file'`, also by `-as` or by comparing) makes an
// object, which can write; a loop can set the variables that give every command its default arguments.
const HARMLESS_CONSTRUCTS = new Set([
  'NamedBlockAst',
  'StatementBlockAst',
  'IfStatementAst',
  'CommandExpressionAst',
  'CommandParameterAst',
  'MergingRedirectionAst',
  'ParenExpressionAst',
  'ArrayExpressionAst',
  'ArrayLiteralAst',
  'HashtableAst',
  'ConstantExpressionAst',
  'StringConstantExpressionAst',
  'ExpandableStringExpressionAst',
  'VariableExpressionAst',
  'MemberExpressionAst',
  'IndexExpressionAst',
]);

function judgeCommand(
  { detail: invocation, elements }: PowerShellNode,
  patterns: MergedPermissionsConfig['readOnlyBashPatterns'],
): BashRejectionReason | null {
  if (invocation === 'Dot') {
    return substitution('. (dot-sourcing)', 'Dot-sourcing (.) executes scripts in current scope');
  }
  if (invocation === 'Ampersand') return substitution('{ }', 'Call operator (&) executes commands/scripts');
  const words = elements.flatMap(toWords);
  return CHANGING_COMMANDS.has(nameOf(words[0]?.text))
    ? noSafePattern(words.map(({ text }) => text).join(' '), patterns)
    : judgeSimpleCommand(words, patterns);
}

/** No rule lets these through: not with `--help` either, which to them is a text like any other. */
const CHANGING_COMMANDS = new Set(
  [
    'out-file set-content add-content new-item copy-item move-item remove-item rename-item clear-content',
    'invoke-expression iex invoke-command icm start-process start saps invoke-item ii',
    'invoke-webrequest iwr invoke-restmethod irm set-itemproperty new-itemproperty remove-itemproperty',
    'stop-process kill stop-service start-service restart-service set-service',
    'del rd rm rmdir erase ri mi ni sp',
  ].flatMap((names) => names.split(' ')),
);

/** Without the module in front of it: `Microsoft.PowerShell.Management\Remove-Item`. */
function nameOf(command = ''): string {
  return command.replace(/^.*\\/s, '').toLowerCase();
}

function toWords({ type, text, detail }: PowerShellElement): Word[] {
  if (type === 'StringConstantExpressionAst') return [exactWord(detail)];
  if (type === 'ConstantExpressionAst') return [exactWord(text)];
  if (type !== 'CommandParameterAst') return [{ text, isExact: false, isSingle: false, hidesSwitches: true }];
  // `-MemberName:Delete` is a switch and its value.
  const name = `-${detail}`;
  return [exactWord(name), ...(text === name ? [] : [exactWord(text.slice(name.length + 1))])];
}

function exactWord(text: string): Word {
  return { text, isExact: true, isSingle: true, hidesSwitches: false };
}

function operator(text: string, explanation: string): BashRejectionReason {
  return { type: 'dangerous_operator', operator: text, explanation };
}

function substitution(pattern: string, explanation: string): BashRejectionReason {
  return { type: 'dangerous_substitution', pattern, explanation };
}

function unsupported(what: string): BashRejectionReason {
  return { type: 'parse_error', error: `${what} is not supported in Explore mode` };
}
