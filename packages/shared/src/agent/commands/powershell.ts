import { reasonOf } from '@zorva-agent/core/utils';
import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { foldersAfter, type Folders } from './folders.ts';
import { noSafePattern } from './hints.ts';
import { parsePowerShell, type PowerShellNode } from './powershell-syntax.ts';
import { readCommand } from './powershell-words.ts';
import { extractPowerShellWriteTarget } from './powershell-writes.ts';
import { HELP_PATTERNS } from './programs/index.ts';
import type { JudgementOptions } from './redirections.ts';
import type { BashRejectionReason } from './rejection.ts';
import { judgeSimpleCommand } from './simple-command.ts';
import type { Word } from './words.ts';

/** Returns the first reason not to run a PowerShell script, or null. */
export function getPowerShellRejectionReason(
  command: string,
  { readOnlyBashPatterns: patterns }: MergedPermissionsConfig,
  { mayWriteTo, cwd }: JudgementOptions = {},
): BashRejectionReason | null {
  let nodes: PowerShellNode[] | null;
  try {
    nodes = parsePowerShell(command);
  } catch (error) {
    return { type: 'parse_error', error: reasonOf(error) };
  }
  if (!nodes) return { type: 'parse_error', error: 'PowerShell is not there to read the command' };

  let folders: Folders = cwd === undefined ? [] : [cwd];
  const lastCommand = nodes.findLast(({ type }) => type === 'CommandAst');
  for (const node of nodes) {
    // Only the last command may write a file, because the file of an earlier command could change what later commands
    // do.
    const target = node.type !== 'CommandAst' || node === lastCommand ? extractPowerShellWriteTarget(node) : null;
    if (target !== null && mayWriteTo?.(target)) continue;
    const words = node.type === 'CommandAst' ? readCommand(node.elements) : [];
    folders = foldersAfter(words, folders);
    const reason = node.type === 'CommandAst' ? judgeCommand(node, words, patterns, folders) : judgeConstruct(node);
    if (reason) return reason;
  }
  return null;
}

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
    case 'UnaryExpressionAst':
      return /^(?:!|-not\b)/i.test(text) ? null : unsupported(text);
    case 'ScriptBlockAst':
      return detail ? unsupported(detail) : null;
    default:
      return HARMLESS_CONSTRUCTS.has(type) ? null : unsupported(type);
  }
}

/**
 * Methods of strings. They are allowed on every object, because no class uses one of these names for a method that
 * changes something.
 */
const READING_METHODS = new Set(
  'tostring toupper tolower trim trimstart trimend split substring startswith endswith contains indexof'.split(' '),
);

// Conversions and loops are missing on purpose. A conversion such as `[System.IO.StreamWriter]'file'` creates an
// object, which can write a file. `-as` and comparisons can convert too. A loop can set `$PSDefaultParameterValues`,
// which adds arguments to every later command.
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
  { detail: invocation }: PowerShellNode,
  words: readonly Word[],
  patterns: MergedPermissionsConfig['readOnlyBashPatterns'],
  folders: Folders,
): BashRejectionReason | null {
  if (invocation === 'Dot') {
    return substitution('. (dot-sourcing)', 'Dot-sourcing (.) executes scripts in current scope');
  }
  if (invocation === 'Ampersand') return substitution('{ }', 'Call operator (&) executes commands/scripts');
  const name = words[0]?.text.replace(/^.*\\/s, '').toLowerCase() ?? '';
  if (DANGEROUS_CMDLETS.has(name)) return noSafePattern(words.map(({ text }) => text).join(' '), patterns);
  // A cmdlet or function treats `--help` as an ordinary text: `mkdir --help` creates a folder. So the rules that allow
  // `--help` apply only to certain programs.
  const known = EXPLAINS_ITSELF.test(name) ? patterns : patterns.filter(({ source }) => !HELP_PATTERNS.has(source));
  return judgeSimpleCommand(words, [...known, PASSING_ON], folders);
}

/**
 * Programs that certainly receive `--help`. For other names, PowerShell may have an alias or function that treats
 * `--help` as an ordinary text.
 */
const EXPLAINS_ITSELF = /^(?:git|gh|docker|kubectl|helm|az|aws|npm|node|pip3?|python3?|go|cargo|dotnet|rg|fd|jq)$/;

/** These commands only print their input, so they are allowed without a rule. */
const PASSING_ON = toPattern('^(?:Write-Output|Write-Host|Out-String|Out-Null)\\b');

function toPattern(source: string): MergedPermissionsConfig['readOnlyBashPatterns'][number] {
  return { source, regex: new RegExp(source) };
}

/** Cmdlets that are refused even if a rule allows them. */
const DANGEROUS_CMDLETS = new Set(
  [
    'out-file set-content add-content new-item copy-item move-item remove-item rename-item clear-content',
    'invoke-expression iex invoke-command icm start-process start saps invoke-item ii',
    'invoke-webrequest iwr invoke-restmethod irm set-itemproperty new-itemproperty remove-itemproperty',
    'stop-process kill stop-service start-service restart-service set-service',
    'del rd rm rmdir erase ri mi ni sp',
  ].flatMap((names) => names.split(' ')),
);

function operator(text: string, explanation: string): BashRejectionReason {
  return { type: 'dangerous_operator', operator: text, explanation };
}

function substitution(pattern: string, explanation: string): BashRejectionReason {
  return { type: 'dangerous_substitution', pattern, explanation };
}

function unsupported(what: string): BashRejectionReason {
  return { type: 'parse_error', error: `${what} is not supported in Explore mode` };
}
