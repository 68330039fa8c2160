import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { setBundledAssetsRoot } from '../../directories/index.ts';
import { ensureDefaultPermissions, permissionsConfigCache } from '../../permissions/index.ts';
import { getBashRejectionReason } from './judgement.ts';
import { getPowerShellRejectionReason } from './powershell.ts';
import type { PowerShellElement, PowerShellNode } from './powershell-syntax.ts';

// A small program stands in for PowerShell and answers what is recorded for a command. Where there is a real PowerShell,
// it judges the same commands after it.

const folder = mkdtempSync(join(tmpdir(), 'powershell-'));
const inFolder = (name: string) => join(folder, name);
const realPath = process.env.PATH;
const hasPowerShell = spawnSync('pwsh', ['-Version']).status === 0;

beforeAll(() => {
  setBundledAssetsRoot(join(import.meta.dirname, '../../../../../apps/desktop'));
  ensureDefaultPermissions();
  // Its last argument is the parser's file.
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

/** Puts the stand-in on the path, with its answer: the nodes of a syntax tree, or a text as it is. */
function installPowerShell(code: string, answer: PowerShellNode[] | string, error = ''): void {
  const text = typeof answer === 'string' ? answer : JSON.stringify({ code, errors: [], nodes: answer });
  writeFileSync(inFolder('answer'), text);
  writeFileSync(inFolder('error'), error);
  process.env.PATH = `${folder}${delimiter}${realPath}`;
}

function node(type: string, text: string, detail = '', elements: PowerShellElement[] = []) {
  return { type: `${type}Ast`, text, detail, elements };
}

/** Its name and arguments have nodes of their own in a real tree. Here only those have that matter. */
function command(text: string, invocation = 'Unknown'): PowerShellNode {
  const words = text.match(/"[^"]*"|'[^']*'|\([^)]*\)|\{[^}]*\}|\S+/g) ?? [];
  return node('Command', text, invocation, words.map(toElement));
}

function toElement(text: string): PowerShellElement {
  const parameter = /^-(\w+)/.exec(text)?.[1];
  if (parameter) return node('CommandParameter', text, parameter);
  const type = { '"': 'ExpandableString', '(': 'Paren', '{': 'ScriptBlock', $: 'Variable' }[text.charAt(0)];
  return type
    ? node(`${type}Expression`, text)
    : node('StringConstantExpression', text, text.replace(/^'(.*)'$/, '$1'));
}

/** What the tree of a script begins with. */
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
];

test.each(commands)('%s', (code, nodes, verdict) => {
  installPowerShell(code, [...script(), ...nodes]);
  expect(getPowerShellRejectionReason(code, rules())).toEqual(verdict && expect.objectContaining(verdict));
  expect(readFileSync(inFolder('code'), 'utf8')).toBe(code);
});

test.skipIf(!hasPowerShell).each(commands)('PowerShell itself: %s', (code, _, verdict) => {
  expect(getPowerShellRejectionReason(code, rules())).toEqual(verdict && expect.objectContaining(verdict));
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

test("bash's rules come first, and its own commands never start PowerShell", () => {
  const judge = (code: string) => {
    installPowerShell(code, [...script(), node('ScriptBlockExpression', '{rm}')]);
    return getBashRejectionReason(code, rules());
  };
  expect(judge('cat test-data.txt; git diff @{u}; echo $PATH | sort')).toBeNull();
  expect(judge('Get-Item f; rm f')).toMatchObject(refused('rm f'));
  expect(existsSync(inFolder('code'))).toBe(false);
  expect(judge('Get-Item f | Sort-Object {rm}')).toMatchObject(construct('{ }'));
});

test('a machine without PowerShell is asked once', async () => {
  vi.resetModules();
  const { getPowerShellRejectionReason } = await import('./powershell.ts');
  process.env.PATH = inFolder('nothing');
  expect(getPowerShellRejectionReason('Remove-Item f', rules())).toBeNull();
  installPowerShell('Remove-Item f', [command('Remove-Item f')]);
  expect(getPowerShellRejectionReason('Remove-Item f', rules())).toBeNull();
  expect(existsSync(inFolder('code'))).toBe(false);
});
