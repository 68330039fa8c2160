import type { PowerShellElement } from './powershell-syntax.ts';
import type { Word } from './words.ts';

/** Short names that PowerShell has on every system, and those that only Windows has. */
const ALIASES = new Map(
  [
    'cd=cd chdir=cd sl=cd set-location=cd dir=Get-ChildItem gci=Get-ChildItem gc=Get-Content type=Get-Content gi=Get-Item',
    'gp=Get-ItemProperty gl=Get-Location pwd=Get-Location gcm=Get-Command gps=Get-Process gsv=Get-Service',
    'select=Select-Object where=Where-Object ?=Where-Object measure=Measure-Object group=Group-Object',
    'fl=Format-List ft=Format-Table fw=Format-Wide sls=Select-String echo=Write-Output write=Write-Output',
    ...(process.platform === 'win32'
      ? ['ls=Get-ChildItem cat=Get-Content man=Get-Help ps=Get-Process sort=Sort-Object diff=Compare-Object']
      : []),
  ]
    .flatMap((line) => line.split(' '))
    .map((pair): [string, string] => [pair.replace(/=.*/, ''), pair.replace(/.*=/, '')]),
);

/** A command's name in full, and its arguments as they reach it. */
export function readCommand([command, ...args]: readonly PowerShellElement[]): Word[] {
  if (!command) return [];
  if (command.type !== 'StringConstantExpressionAst') return [command, ...args].map(({ text }) => unknownWord(text));
  const name = ALIASES.get(command.detail.toLowerCase()) ?? command.detail;
  const isCmdlet = /^(?:.*\\)?[a-z]+-[a-z]+$/i.test(name) && !/^(?:apt-get|docker-compose)$/i.test(name);
  return [exactWord(name), ...(isCmdlet ? args.flatMap(toArguments) : toProgramArguments(name, args))];
}

/** A cmdlet gets values. Whatever these hold, it takes none of them for a parameter. */
function toArguments({ type, text, detail }: PowerShellElement): Word[] {
  if (type === 'StringConstantExpressionAst') return [exactWord(detail)];
  if (type === 'ConstantExpressionAst') return [exactWord(text)];
  if (type !== 'CommandParameterAst') return [unknownWord(text)];
  // `-MemberName:Delete` is a switch and its value.
  const name = `-${detail}`;
  return [exactWord(name), ...(text.length === name.length ? [] : [exactWord(text.slice(name.length + 1))])];
}

/** They work out patterns themselves. Others on Windows put the names of files in their place, also in quotes. */
const KEEPS_PATTERNS = /^(?:git|gh|rg|fd|jq|npm|node)$/;

function toProgramArguments(program: string, args: readonly PowerShellElement[]): Word[] {
  return args.map(({ type, text: source, detail }) => {
    const text = type === 'StringConstantExpressionAst' ? detail : source;
    const isConstant = /^(?:StringConstantExpression|ConstantExpression|CommandParameter)Ast$/.test(type);
    // After `--%` the rest of the line is one element.
    if (!isConstant || text === '--%' || /^-\w+:./s.test(text) || isTornApart(text)) return unknownWord(text);
    const isSingle = !/[*?[]/.test(text) || (text !== source && KEEPS_PATTERNS.test(program));
    return { text, isExact: isSingle, isSingle, hidesSwitches: !isSingle && /^[*?[]/.test(text) };
  });
}

/**
 * A program gets one line, and takes it apart by itself. Older versions of PowerShell do not mark the quotes that belong to
 * a word, and leave out an empty one: words begin and end elsewhere then.
 */
function isTornApart(text: string): boolean {
  const quotes = text.split('"').length - 1;
  return text === '' || quotes % 2 > 0 || (quotes > 0 && /\s|^"+-/.test(text)) || /\s.*\\$/s.test(text);
}

function exactWord(text: string): Word {
  return { text, isExact: true, isSingle: true, hidesSwitches: false };
}

function unknownWord(text: string): Word {
  return { text, isExact: false, isSingle: false, hidesSwitches: true };
}
