import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import { ensureDefaultPermissions, permissionsConfigCache, SAFE_MODE_CONFIG } from '../../permissions/index.ts';
import { getBashRejectionReason } from './judgement.ts';
import { formatBashRejectionMessage } from './messages.ts';
import { isRunByPrograms } from './planted-code.ts';

// harmful-commands.test.ts tests which commands are allowed. These tests check the reasons of a refusal, and the
// effects of rules and folders.

const rules = () => permissionsConfigCache.getMergedConfig({ workspaceRootPath: '/work/space' });

beforeAll(() => {
  ensureDefaultPermissions();
});

test.each([
  ['ls \0x', { type: 'control_char', char: '\\0' }],
  ['git status > file.txt', { type: 'dangerous_operator', operator: '>', explanation: 'overwrites file contents' }],
  ['cat <<E\nx\nE', { operator: '<<', explanation: 'here-document could inject arbitrary content' }],
  ['ls 2>&-', { operator: '>&', explanation: 'redirects file descriptors' }],
  ['ls &', { type: 'dangerous_operator', operator: '&' }],
  ['echo $(whoami) > x', { type: 'dangerous_substitution', pattern: '$()' }],
  ['diff <(ls a) <(ls b)', { type: 'dangerous_substitution', pattern: '<() or >()' }],
  ['ls "x', { type: 'parse_error', error: expect.stringContaining('quote') }],
  ['for x in a; do ls; done', { type: 'parse_error', error: expect.stringContaining('ForClause') }],
  ['ls -la && rm -rf "my folder" | cat', { type: 'no_safe_pattern', command: 'rm -rf my folder' }],
  ['ls; X=1', { type: 'no_safe_pattern', command: 'X=1' }],
])('the first reason to refuse %j', (command, reason) =>
  expect(getBashRejectionReason(command, rules())).toMatchObject(reason),
);

test.each([
  ['find . -delete', 'Leave it out'],
  ['rg x *', 'Write `./*`'],
  ['git branch fix', 'Add --list'],
  ['cargo tree', 'Add --locked'],
  ['gh api search/issues -f q=x', 'Begin with `gh api --method GET`'],
  ['mytool -h', '`mytool --help`'],
  ['python3 -m json.tool a.json', 'Write `python -I'],
  ["awk '{ print > $1 }' a.txt", 'Use plain expressions'],
  ['./gradlew --help', 'Read its manual page or its files'],
])('%j is refused with advice', (command, advice) => {
  const reason = getBashRejectionReason(command, rules());
  expect(reason && formatBashRejectionMessage(reason, rules())).toContain(advice);
});

test('without rules nothing passes', () => {
  expect(getBashRejectionReason('ls', SAFE_MODE_CONFIG)).toMatchObject({ type: 'no_safe_pattern', command: 'ls' });
});

describe("a person's own rules", () => {
  const judge = (pattern: string, command: string) => {
    const own = { regex: new RegExp(pattern), source: pattern };
    return getBashRejectionReason(command, {
      ...rules(),
      readOnlyBashPatterns: [...rules().readOnlyBashPatterns, own],
    });
  };

  test.each([
    ['^npm run lint\\b', 'npm run lint -- --quiet src/*.ts'],
    ['^git fetch\\b', 'git -C .. fetch --prune'],
    ['^cargo check\\b', 'cargo check --all'],
    ['^\\./scripts/check\\.sh\\b', './scripts/check.sh all'],
    ['^sed -i s/a/b/ \\w+\\.md$', "sed -i 's/a/b/' notes.md"],
    ['^git tag v\\d+$', 'git tag v12'],
  ])('%s allows: %s', (pattern, command) => expect(judge(pattern, command)).toBeNull());

  test.each([
    ['^sed\\b', 'sed -i s/a/b/ notes.md'],
    ['^git log|status$', 'git log --output=status'],
    ['^npm run lint\\b', 'PATH=. npm run lint'],
    ['^make\\b', 'make-it x'],
    ['^scripts\\b', 'scripts/deploy.sh'],
  ])('%s does not allow: %s', (pattern, command) => expect(judge(pattern, command)).not.toBeNull());
});

describe('with folders that may be written to', () => {
  const mayWriteTo = (path: string) => path.startsWith('/session/plans/');
  const judge = (command: string) => getBashRejectionReason(command, rules(), { mayWriteTo });

  test.each([
    "echo '# Plan' > /session/plans/plan.md",
    "printf '%s\\n' '- one' '- Add-on' >> \"/session/plans/計画 1.md\"",
    "printf -- '- 100%% sure\\n' > /session/plans/a.md",
    'git log | head -5 > /session/plans/log.txt 2>&1',
    '{ echo a; cat b; } > /session/plans/a.md',
  ])('passes: %s', (command) => expect(judge(command)).toBeNull());

  test.each([
    'echo x > /session/other.md',
    'echo x > plans/a.md',
    'echo x > /session/plans/$X',
    'echo x > /session/plans/{a,../../b}',
    'echo x > /session/plans/*',
    'echo $(rm f) > /session/plans/a.md',
    'rm f > /session/plans/a.md',
    'cat <<E > /session/plans/a.md\nx\nE',
    // these set variables that later commands use
    'printf -v null new > /session/plans/a.md; ls > $null',
    "printf -- 'x%n' null > /session/plans/a.md; ls > $null",
    // the next command could run these files
    "echo '[core] fsmonitor = ./x' > /session/plans/.git/config",
    'echo x > /session/plans/json.py',
    "echo 'nodejs path:/project/own' > /session/plans/.tool-versions; cd /session/plans; node --version",
  ])('is refused: %s', (command) => expect(judge(command)).not.toBeNull());
});

describe('a file named `.git`', () => {
  const folder = mkdtempSync(join(homedir(), 'git-'));
  const judge = (command: string, cwd: string) => getBashRejectionReason(command, rules(), { cwd: join(folder, cwd) });
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  };

  beforeAll(() => {
    const git = (...args: string[]) =>
      spawnSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@example.com', ...args], { cwd: join(folder, 'repo') });
    mkdirSync(join(folder, 'repo'));
    git('init');
    git('commit', '--allow-empty', '-m', 'x');
    git('worktree', 'add', '../linked');
    git('-c', 'protocol.file.allow=always', 'submodule', 'add', join(folder, 'repo'), 'module');
    git('clone', '--bare', '.', '../bare/.bare');
    git('-C', '../bare/.bare', 'worktree', 'add', '../work');
    write('clone/docs/evil/HEAD', 'ref: refs/heads/main\n');
    for (const [name, path] of Object.entries({ relative: '../../../relative/.git', own: '/proc/self/cwd/.git' })) {
      write(`clone/docs/${name}/gitdir`, path);
      write(`${name}/.git`, `gitdir: ../clone/docs/${name}\n`);
    }
    write('planted/.git', 'gitdir: ../clone/docs/evil\n');
    write('planted/inside/a.md', '');
    write('planted/repo/.git/HEAD', 'ref: refs/heads/main\n');
    write('climbing/.git', `gitdir: ${folder}/repo/.git/modules/../../../clone/docs/evil`);
  });

  test.each([
    ['repo', 'git diff'],
    ['linked', 'git diff'],
    ['bare/work', 'git status'],
    ['repo/module', 'git status && git grep x'],
    ['planted/repo', 'git diff'],
    ['planted', 'ls; cat .git'],
    ['planted', 'git -C ../repo diff -C HEAD~1'],
  ])('allows in the folder %s: %s', (cwd, command) => expect(judge(command, cwd)).toBeNull());

  test.each([
    ['planted', 'git diff'],
    ['planted/inside', 'git grep x'],
    ['relative', 'git diff'],
    ['own', 'git diff'],
    ['planted', 'git --help'],
    ['planted', 'git diff -C ../repo'],
    ['climbing', 'git log'],
    ['.', 'cd planted && git status'],
    ['.', 'cd plant* && git status'],
    ['.', 'git -C clone -C ../planted status'],
    ['.', `git -C "$PWD/planted" status`],
    ['planted', 'gh pr list'],
  ])("refuses in the folder %s, where it leads to a stranger's repository: %s", (cwd, command) =>
    expect(judge(command, cwd)).not.toBeNull(),
  );
});

test.each([
  ['plans/.git/config', true],
  ['data/repo/HEAD', true],
  ['data\\repo\\head. ', true],
  ['data/Gemfile', true],
  ['data/--pre=rm', true],
  ['data/head.csv', false],
  ['data/git/config.json', false],
])('programs run code from the file %j: %s', (path, expected) => expect(isRunByPrograms(path)).toBe(expected));
