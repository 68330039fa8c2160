import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { ensureDefaultPermissions, permissionsConfigCache } from '../../permissions/index.ts';
import { PLANNING_TOOLS } from '../../prompts/codex-sections.ts';
import { getBashRejectionReason } from './judgement.ts';
import type { PowerShellElement, PowerShellNode } from './powershell-syntax.ts';
import { getPowerShellRejectionReason } from './powershell.ts';

// A small script replaces PowerShell in these tests, and prints a prepared syntax tree. If the machine has a real
// PowerShell, the same commands are tested with the real one too.

const folder = mkdtempSync(join(tmpdir(), 'powershell-'));
const inFolder = (name: string) => join(folder, name);
const realPath = process.env.PATH;
const hasPowerShell = spawnSync('pwsh', ['-Version']).status === 0;

beforeAll(() => {
  ensureDefaultPermissions();
  // `$6` is the path of the parser script.
  writeFileSync(
    inFolder('pwsh'),
    `#!/bin/sh
    test -f "$6" && cd '${folder}' && cat > code && cat answer && cat error >&2 && test ! -s error`,
  );
  chmodSync(inFolder('pwsh'), 0o755);
});
afterEach(() => {
  process.env.PATH = realPath;
  rmSync(inFolder('code'), { force: true });
});
afterAll(() => rmSync(folder, { recursive: true }));

function rules() {
  return permissionsConfigCache.getMergedConfig({ workspaceRootPath: folder });
}

/** Installs a `pwsh` that prints this answer: the nodes of a syntax tree, or any other text. */
function installPowerShell(code: string, answer: PowerShellNode[] | string, error = ''): void {
  const text = typeof answer === 'string' ? answer : JSON.stringify({ code, errors: [], nodes: answer });
  writeFileSync(inFolder('answer'), text);
  writeFileSync(inFolder('error'), error);
  process.env.PATH = `${folder}${delimiter}${realPath}`;
}

function node(type: string, text: string, detail = '', elements: PowerShellElement[] = []) {
  return { type: `${type}Ast`, text, detail, elements };
}

/**
 * Creates the node of a command. A real tree also has a separate node for each word. The tests add such a node only if
 * it affects the verdict.
 */
function command(text: string, invocation = 'Unknown'): PowerShellNode {
  const words = text.match(/"[^"]*"|'[^']*'|\([^)]*\)|\{[^}]*\}|\S+/g) ?? [];
  return node('Command', text, invocation, words.map(toElement));
}

function toElement(text: string): PowerShellElement {
  const parameter = /^-(\w+)/.exec(text)?.[1];
  if (parameter) return node('CommandParameter', text, parameter);
  const type = { '"': 'ExpandableString', '(': 'Paren', '{': 'ScriptBlock', '@': 'Variable', $: 'Variable' }[
    text.charAt(0)
  ];
  return type
    ? node(`${type}Expression`, text)
    : node('StringConstantExpression', text, text.replace(/^'(.*)'$/, '$1'));
}

/** The first nodes in the tree of every script. */
const script = (detail?: string) => [node('ScriptBlock', '…', detail), node('NamedBlock', '…'), node('Pipeline', '…')];

const refused = (command: string) => ({ type: 'no_safe_pattern', command });
const parseError = (error: string) => ({ type: 'parse_error', error: `${error} is not supported in Explore mode` });
const operator = (operator: string) => ({ type: 'dangerous_operator', operator });
const construct = (pattern: string) => ({ type: 'dangerous_substitution', pattern });

const commands: [code: string, nodes: PowerShellNode[], verdict: object | null][] = [
  ['get-childitem | Select-Object Name', [command('get-childitem'), command('Select-Object Name')], null],
  ['Get-ChildItem | Remove-Item', [command('Get-ChildItem'), command('Remove-Item')], refused('Remove-Item')],
  ['Get-ChildItem | ri', [command('Get-ChildItem'), command('ri')], refused('ri')],
  [
    String.raw`Microsoft.PowerShell.Management\Remove-Item f --help`,
    [command(String.raw`Microsoft.PowerShell.Management\Remove-Item f --help`)],
    refused(String.raw`Microsoft.PowerShell.Management\Remove-Item f --help`),
  ],
  [
    'Get-Item f | ForEach-Object Delete',
    [command('Get-Item f'), command('ForEach-Object Delete')],
    refused('ForEach-Object Delete'),
  ],
  [
    'Get-Item f | ForEach-Object -MemberName:Delete',
    [command('Get-Item f'), command('ForEach-Object -MemberName:Delete')],
    refused('ForEach-Object -MemberName Delete'),
  ],
  ['(Get-Item f).Name.Trim()', [node('InvokeMemberExpression', '…', 'Trim'), command('Get-Item f')], null],
  [
    '(Get-Item f).Delete()',
    [node('InvokeMemberExpression', '…', 'Delete'), command('Get-Item f')],
    construct('Invoke-Expression'),
  ],
  [
    "Get-Item ([IO.StreamWriter]'f')",
    [command("Get-Item ([IO.StreamWriter]'f')"), node('ParenExpression', '…'), node('ConvertExpression', '…')],
    parseError('ConvertExpressionAst'),
  ],
  [
    'Get-Item "$(Remove-Item f)"',
    [command('Get-Item "$(Remove-Item f)"'), node('SubExpression', '…'), command('Remove-Item f')],
    construct('$()'),
  ],
  [
    'Get-Item f | Where-Object {$_.Delete()}',
    [command('Get-Item f'), command('Where-Object {$_.Delete()}'), node('ScriptBlockExpression', '{$_.Delete()}')],
    construct('{ }'),
  ],
  ['Get-Date; . Get-Helper', [command('Get-Date'), command('Get-Helper', 'Dot')], construct('. (dot-sourcing)')],
  ['Get-Date; & Get-Date', [command('Get-Date'), command('Get-Date', 'Ampersand')], construct('{ }')],
  ['Get-Date &', [node('Pipeline', 'Get-Date &', 'background'), command('Get-Date')], operator('&')],
  ['$x = Get-Date', [node('AssignmentStatement', '$x = Get-Date'), command('Get-Date')], operator('=')],
  [
    'Get-Content f > g',
    [command('Get-Content f'), node('FileRedirection', '> g', '', [toElement('g')])],
    operator('>'),
  ],
  [
    'Get-Content f 2> $null',
    [command('Get-Content f'), node('FileRedirection', '2> $null', '', [toElement('$null')])],
    null,
  ],
  [
    'if (Test-Path f) { Get-Content f }',
    [node('IfStatement', '…'), command('Test-Path f'), node('StatementBlock', '…'), command('Get-Content f')],
    null,
  ],
  [
    'if (-not (Test-Path f)) { Write-Output none }',
    [node('UnaryExpression', '-not (Test-Path f)'), command('Test-Path f'), command('Write-Output none')],
    null,
  ],
];

/** Harmless scripts. Each consists of a single command, so that no other command affects the verdict. */
const reading = [
  String.raw`Get-ChildItem 'C:\Users\me\' -Recurse -Filter *.ts`,
  'gci src',
  'dir',
  'Get-Content $path -TotalCount 5',
  'Where-Object Name -in a',
  'Find-Package x -AllVersions',
  'Get-Command git',
  'Get-Help Get-Item -Examples',
  'git log -5 --oneline',
  "git log -- '*.md'",
  'rg \'"name"\' src',
  'git log --help',
  'npm ls',
];
const harmful = [
  // cmdlets with parameters that do more than read
  'Find-Package x -ForceBootstrap',
  'Find-Module x -Force',
  'Get-Command ./x.ps1 -Syntax',
  String.raw`Get-Help .\x.ps1`,
  'Get-Module -FullyQualifiedName x',
  'Get-Item f -OutVariable env:PATH',
  'Write-Output f -pv env:PATH',
  'Measure-Command f',
  'Get-Item @more',
  // commands for which `--help` is an ordinary argument
  'mkdir --help',
  'mkdir --version',
  'Stop-Computer --help',
  // programs that are no cmdlets, and so receive their arguments as one line of text
  'git branch new',
  'sort -o new f',
  'git log --% --output=new',
  'git log \'a" --output=new "b\'',
  `git -C 'a" reset "b' log`,
  `git -C '' log reset`,
  'rg x *',
  "sed -n '*.md'",
];

test.each(commands)('%s', (code, nodes, verdict) => {
  installPowerShell(code, [...script(), ...nodes]);
  expect(getPowerShellRejectionReason(code, rules())).toEqual(verdict && expect.objectContaining(verdict));
  expect(readFileSync(inFolder('code'), 'utf8')).toBe(code);
});

test.skipIf(!hasPowerShell).each(commands)('PowerShell itself: %s', (code, _, verdict) => {
  expect(getPowerShellRejectionReason(code, rules())).toEqual(verdict && expect.objectContaining(verdict));
});

const single = [...reading.map((code) => [code, true] as const), ...harmful.map((code) => [code, false] as const)];

test.skipIf(!hasPowerShell).each(single)('PowerShell itself: %s passes: %s', (code, isReading) => {
  expect(getPowerShellRejectionReason(code, rules()) === null).toBe(isReading);
});

test.each(single)('%s passes: %s', (code, isReading) => {
  installPowerShell(code, [...script(), command(code)]);
  expect(getPowerShellRejectionReason(code, rules()) === null).toBe(isReading);
});

test('files in the folder that make a program run code are found here too', () => {
  writeFileSync(inFolder('.npmrc'), 'git=./own');
  const judge = (cwd: string, ...texts: string[]) => {
    const code = texts.join('; ');
    installPowerShell(code, [...script(), ...texts.map((text) => command(text))]);
    return getPowerShellRejectionReason(code, rules(), { cwd });
  };
  expect(judge('/', 'npm ls')).toBeNull();
  expect(judge(folder, 'npm ls')).not.toBeNull();
  expect(judge('/', `Set-Location ${folder}`, 'npm ls')).not.toBeNull();
});

test.each([
  ['Out-File -FilePath /plans/a.md', true],
  ["Out-File '/plans/a b.md' -Append -Encoding utf8", true],
  ['Set-Content -Value text -LiteralPath /plans/a.md', true],
  ['Out-File /elsewhere/a.md', false],
  ['Out-File /plans/*.md', false],
  ['Out-File "/plans/$x"', false],
  ['Out-File /plans/a.md -OutVariable x', false],
  ['Out-File -FilePath:/elsewhere/a.md /plans/a.md', false],
  ['Copy-Item /plans/a.md', false],
])('the last command writes: %s', (text, isAllowed) => {
  const judge = (...texts: string[]) => {
    const code = texts.join(' | ');
    installPowerShell(code, [...script(), ...texts.map((each) => command(each))]);
    return getPowerShellRejectionReason(code, rules(), { mayWriteTo: (path) => path.startsWith('/plans/') });
  };
  expect(judge('Get-Date', text) === null).toBe(isAllowed);
  expect(judge(text, 'Get-Date')).not.toBeNull();
  expect(judge('Remove-Item f', text)).not.toBeNull();
});

test.each([
  ['syntax errors', '{"code":"","nodes":[],"errors":["No end","No start"]}', '', 'No end; No start'],
  ['a failure of PowerShell', '', 'No such script', 'No such script'],
  ['an answer that is cut off', '{"code":', '', 'Failed to parse PowerShell output'],
  ['an answer about another command', '{"code":"Get-Item","nodes":[],"errors":[]}', '', 'another text'],
])('refuses after %s', (_, answer, stderr, error) => {
  installPowerShell('Get-Date', answer, stderr);
  expect(getPowerShellRejectionReason('Get-Date', rules())).toEqual({
    type: 'parse_error',
    error: expect.stringContaining(error),
  });
});

test('a command is parsed in the syntax of the shell that runs it', () => {
  const judge = (code: string, nodes: PowerShellNode[], shell?: 'powershell') => {
    installPowerShell(code, [...script(), ...nodes]);
    return getBashRejectionReason(code, rules(), { shell });
  };
  const question = 'if (Test-Path f) { Get-Content f }';
  expect(judge(question, [command('Test-Path f'), command('Get-Content f')])).toMatchObject({ type: 'parse_error' });
  expect(judge('cat f; Get-Item f; git diff @{u}', [node('ScriptBlockExpression', '{u}')])).toBeNull();
  expect(existsSync(inFolder('code'))).toBe(false);
  expect(judge(question, [command('Test-Path f'), command('Get-Content f')], 'powershell')).toBeNull();
  expect(judge('Get-Item `rm f`', [command('Get-Item rm'), command('Remove-Item f')], 'powershell')).not.toBeNull();
});

test('Explore mode lets Codex write a plan file on Windows with the command from the prompt', () => {
  const [, shown = ''] = /^```powershell\n(.+)$/m.exec(PLANNING_TOOLS) ?? [];
  const code = shown.replace(/'C:.*(?=\\)./, `'${folder}/`);
  const [lines = '', writing = ''] = code.split(' | ');
  const texts = lines.split(', ').map((text) => node('StringConstantExpression', text, text.slice(1, -1)));
  installPowerShell(code, [
    ...script(),
    node('CommandExpression', lines),
    node('ArrayLiteral', lines),
    ...texts,
    command(writing),
  ]);
  const judge = (allowed: string) =>
    getBashRejectionReason(code, rules(), { shell: 'powershell', mayWriteTo: (path) => path === allowed });
  expect(judge(inFolder('add-column.md'))).toBeNull();
  expect(judge(inFolder('other.md'))).not.toBeNull();
});

test('on a machine without PowerShell, the search for it runs once, and its commands are refused', async () => {
  vi.resetModules();
  const { getPowerShellRejectionReason } = await import('./powershell.ts');
  process.env.PATH = inFolder('nothing');
  const refused = { type: 'parse_error', error: 'PowerShell is not there to read the command' };
  expect(getPowerShellRejectionReason('Get-Item f', rules())).toEqual(refused);
  installPowerShell('Get-Item f', [command('Get-Item f')]);
  expect(getPowerShellRejectionReason('Get-Item f', rules())).toEqual(refused);
  expect(existsSync(inFolder('code'))).toBe(false);
});
