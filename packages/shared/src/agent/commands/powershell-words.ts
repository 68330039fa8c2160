import type { PowerShellElement } from './powershell-syntax.ts';
import type { Word } from './words.ts';

/** Short command names that PowerShell has on all systems, followed by those that exist only on Windows. */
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

/** Returns a command's full name and its arguments. For example, `gci src` becomes `Get-ChildItem` and `src`. */
export function readCommand([command, ...args]: readonly PowerShellElement[]): Word[] {
  if (!command) return [];
  if (command.type !== 'StringConstantExpressionAst') return [command, ...args].map(({ text }) => unknownWord(text));
  const name = ALIASES.get(command.detail.toLowerCase()) ?? command.detail;
  const isCmdlet = /^(?:.*\\)?[a-z]+-[a-z]+$/i.test(name) && !/^(?:apt-get|docker-compose)$/i.test(name);
  return [exactWord(name), ...(isCmdlet ? args.flatMap(toArguments) : toProgramArguments(name, args))];
}

/**
 * Reads the arguments of a cmdlet. A cmdlet receives a quoted text such as `'-Recurse'` unchanged, and never treats it
 * as a parameter.
 */
function toArguments({ type, text, detail }: PowerShellElement): Word[] {
  if (type === 'StringConstantExpressionAst') return [exactWord(detail)];
  if (type === 'ConstantExpressionAst') return [exactWord(text)];
  if (type !== 'CommandParameterAst') return [unknownWord(text)];
  // `-MemberName:Delete` is a parameter with its value.
  const name = `-${detail}`;
  return [exactWord(name), ...(text.length === name.length ? [] : [exactWord(text.slice(name.length + 1))])];
}

/**
 * Programs that receive a quoted pattern such as `'*.ts'` unchanged. On Windows, other programs replace even a quoted
 * pattern by file names.
 */
const KEEPS_PATTERNS = /^(?:git|gh|rg|fd|jq|npm|node)$/;

function toProgramArguments(program: string, args: readonly PowerShellElement[]): Word[] {
  return args.map(({ type, text: source, detail }) => {
    const text = type === 'StringConstantExpressionAst' ? detail : source;
    const isConstant = /^(?:StringConstantExpression|ConstantExpression|CommandParameter)Ast$/.test(type);
    // PowerShell does not split the text after `--%` into words, so this text can contain any switch.
    if (!isConstant || text === '--%' || /^-\w+:./s.test(text) || mayBeSplit(text)) return unknownWord(text);
    const isSingle = !/[*?[]/.test(text) || (text !== source && KEEPS_PATTERNS.test(program));
    return { text, isExact: isSingle, isSingle, hidesSwitches: !isSingle && /^[*?[]/.test(text) };
  });
}

/**
 * Checks whether the program may receive other words than the text shows. On Windows, PowerShell sends all arguments as
 * one line, and the program splits this line into words. Older versions of PowerShell omit empty words and do not
 * escape quotes, so the program can split the line at the wrong places.
 */
function mayBeSplit(text: string): boolean {
  const quotes = text.split('"').length - 1;
  return text === '' || quotes % 2 > 0 || (quotes > 0 && /\s|^"+-/.test(text)) || /\s.*\\$/s.test(text);
}

function exactWord(text: string): Word {
  return { text, isExact: true, isSingle: true, hidesSwitches: false };
}

function unknownWord(text: string): Word {
  return { text, isExact: false, isSingle: false, hidesSwitches: true };
}
