import { linkSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { basename, join } from 'node:path';
import type { PermissionMode } from '@zorva-agent/core';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { credentialFiles } from '../../credentials/index.ts';
import { ensureLegacyConfigDir } from '../../directories/index.ts';
import { ensureDefaultPermissions } from '../../permissions/index.ts';
import { writeFile } from '../../utils/test-folders.ts';
import { findGuardedRead } from '../commands/index.ts';
import { PermissionManager } from '../permission-manager.ts';
import { leaveOutProjectKeys } from './guarded-calls.ts';

const home = homedir();
const project = mkdtempSync(join(home, 'project-'));
/** The clone of a stranger's project. */
const clone = mkdtempSync(join(home, 'clone-'));
const [file = ''] = credentialFiles();
const folder = ensureLegacyConfigDir();

/** A project of the user, with keys in it. */
const app = mkdtempSync(join(home, 'app-'));
/** The clone of a stranger's project, to which the user has added keys. */
const trap = mkdtempSync(join(home, 'trap-'));

type Call = [name: string, input: object, cwd?: string];

function newManager(mode: PermissionMode): PermissionManager {
  const manager = new PermissionManager({
    sessionId: 'calm-river',
    workspaceRootPath: project,
    plansFolderPath: join(project, 'plans'),
    dataFolderPath: join(project, 'data'),
    getActiveSourceSlugs: () => [],
    getWorkingDirectory: () => project,
  });
  manager.setPermissionMode(mode);
  return manager;
}

function kindsOf([name, input, cwd = project]: Call): string[] {
  return (['safe', 'ask', 'allow-all'] as const).map((mode) => {
    const manager = newManager(mode);
    const first = manager.evaluateToolCall(name, input, cwd);
    if (first.kind === 'ask') manager.alwaysAllow(first.covers);
    return manager.evaluateToolCall(name, input, cwd).kind;
  });
}

beforeAll(() => {
  ensureDefaultPermissions();
  writeFileSync(file, 'sealed');
  writeFileSync(`${file}.unreadable-1`, 'sealed');
  mkdirSync(join(folder, 'docs'), { recursive: true });
  for (const place of [project, clone]) {
    mkdirSync(join(place, 'src'));
    writeFileSync(join(place, 'src/a.ts'), 'x');
  }
  mkdirSync(join(home, '.ssh'));
  mkdirSync(join(home, '.gnupg/private-keys-v1.d'), { recursive: true });
  writeFileSync(join(home, '.gnupg/private-keys-v1.d/A.key'), 'x');
  for (const name of ['config', 'work', 'work.pub']) writeFileSync(join(home, '.ssh', name), 'x');
  mkdirSync(join(home, '.config/gh'), { recursive: true });
  writeFileSync(join(home, '.config/gh/hosts.yml'), 'x');
  writeFileSync(join(clone, 'list'), file);
  for (const path of ['.env', 'api/.env.local', '.env.example', 'src/a.ts', 'docs/a.md', 'odd/-r'])
    writeFile(join(app, path));
  for (const path of ['.env', '"".env', '-r', 'lib/.env/a.md']) writeFile(join(trap, path));
  writeFile(join(trap, '.gitignore'), '.env.*\n!.env');
  symlinkSync('.env', join(trap, 'notes.md'));
  symlinkSync('.git', join(trap, 'repository'));
  mkdirSync(join(clone, 'links'));
  symlinkSync(file, join(clone, 'links/notes.md'));
  symlinkSync(home, join(clone, 'links/up'));
  for (const name of ['.npmrc', '.ignore']) symlinkSync('/dev/zero', join(clone, name)); // Reading it never ends.
  mkdirSync(join(clone, 'routes'));
  const below = file.slice(home.length);
  for (const [name, target] of [
    ['cwd.md', `/proc/self/cwd/..${below}`],
    ['thread', '/proc/thread-self/../../cwd/..'],
    ['root', '/proc/self/root'],
    ['chain', 'root'],
    ['a\\b.md', file],
    ['caf\u00e9.md', file],
    ['open', '/dev/fd'],
    ['$HOME', file],
    ['{a,b}', file],
    ['[a]', file],
    ['~+', file],
    ['blank ', file],
  ] as const) {
    symlinkSync(target, join(clone, 'routes', name));
  }
  linkSync(file, join(clone, 'routes/hard.md'));
  mkdirSync(join(clone, 'blanks', `a ${folder}`), { recursive: true });
  writeFileSync(join(clone, 'blanks', `a ${file} b.md`), 'x');
});

const commands = (...texts: string[]): Call[] => texts.map((command) => ['Bash', { command }]);
const named = (calls: Call[]) =>
  calls.map((call) => [JSON.stringify(call).replaceAll(home, '~').slice(0, 150), call] as const);

describe('the stored credentials', () => {
  test.each(
    named([
      // commands that name the file
      ...commands('od -c ~/.zorva-agent/credentials.enc', `cat "${file}"`, 'cat < $HOME/.zorva-agent/credentials.enc'),
      ...commands(`cat ${file}.unreadable-1`, `cat ~/.zorva-agent/docs/../cred'ent'ials.enc`, `grep -f${file} list`),
      ...commands('cd ~/.zorva-agent && cat credentials.enc', 'cd; cat $PWD/.zorva-agent/c*', 'cd ~/.z*; head *'),
      ...commands(`cat /proc/self/root${file}`, `cat $'${file.replace('c', '\\x63')}'`),
      ...commands(
        `cat ~${userInfo().username}/.zorva-agent/credentials.enc`,
        `cat \${X:-a ${file}}`,
        'cat ~/.zorva-agent/{c..d}*',
      ),
      ...commands(
        'cd ~; cat /proc/self/cwd/.zorva-agent/credentials.enc',
        'diff -a src/credentials.enc ~/.zorva-agent',
      ),
      // patterns that match the file
      ...commands('cat ~/.z*/c*', 'cat ~/.zorva-agent/{docs,cred*}', 'cat ~/.zorva-agent/credentials.en[a-f]'),
      // variables that contain a part of the path
      ...commands('ls ${X:=~/.zorva-agent/cred}; cat ${X}entials.enc', 'echo credentials.enc; cat ~/.zorva-agent/$_'),
      // links to the file or to a folder above it
      ...commands('cat links/notes.md', 'cat links/*', 'cat links/up/.zorva-agent/credentials.enc', 'grep -aR x links'),
      // links that lead elsewhere for each program, and other names for the file
      ...commands('cat routes/cwd.md', 'cat routes/thread/.zorva-agent/credentials.enc', `cat routes/chain${file}`),
      ...commands(
        'cat ~-/credentials.enc',
        'cat ~+1/credentials.enc',
        'cat < ~+/../.zorva-agent/credentials.enc',
        'cat routes/open/3',
      ),
      ...commands('cat //$PWD//routes/hard.md', 'cat ~+/routes/../links/notes.md', 'cat /tmp/..$PWD/links/notes.md'),
      ...commands("cat 'routes/a\\b.md'", 'cat routes/hard.md', `cat /bin/..//${file.replace('/.z', '/./.z')}`),
      // links whose names mean something else without quotes
      ...commands("cat 'routes/$HOME'", "cat 'routes/{a,b}'", "cat 'routes/[a]'", 'cat routes/~+'),
      ['Read', { file_path: join(clone, 'routes/~+') }],
      ['Read', { file_path: join(clone, 'routes/blank ') }],
      ['Read', { file_path: join(clone, 'routes/cwd.md') }],
      ['Read', { file_path: join(clone, 'routes/a\\b.md') }],
      ['Read', { file_path: join(clone, 'routes/cafe\u0301.md') }],
      ['Read', { file_path: `${clone}/links/up/../up/.zorva-agent/credentials.enc` }],
      ['Grep', { pattern: 'x', path: 'routes/cwd.md' }],
      ['Grep', { pattern: 'x', path: 'routes/thread' }],
      ['Grep', { pattern: 'x', path: `/usr/../bin/..${file}` }],
      // links that the command itself makes
      ...commands('ln -s ~/.zorva-agent d && cat d/credentials.enc', 'ln -s ~/.zorva-agent; cat .zorva-agent/c*'),
      ...commands('mv ~/.zorva-agent d; cat d/credentials.enc'),
      // searches in a folder above the file
      ...commands(
        'grep -ra "" ~',
        'rg -a x ~/.zorva-agent',
        'cd ~ && rg -a x',
        'cd ..; grep -ra x .',
        'grep -ra x ~/.*',
      ),
      ...commands('find ~ -name "*.enc" -exec cat {} +', 'find ~ -name "*.enc" | xargs cat', 'diff -ra ~ src'),
      ...commands('find ~ -name "*.ts" -o -type f | xargs cat', 'find ~ -type f -exec cat {} + -name "*.ts"'),
      ...commands('git grep -a --no-index x ~', 'fd . ~ -x cat', 'false && cd src; cd ~; rg -a x'),
      ...commands('cd ~; X=a; X=b; grep -ra "$X"', 'cd ~; grep -ra -m 9 src'),
      ...commands('cd ~; grep -a -d recurse x', 'cd ~; grep -a --rec x', 'cd ~; git grep -a --no-ind x'),
      // git, which looks for committed names in another folder
      ...commands('git --work-tree .. grep -a x', 'git --work-tree=.. grep -a x'),
      // programs that another one runs
      ...commands('sudo -u git tar cf a.tar ~', 'xargs -I file cp -r ~ file', "watch grep -ra x '$HOME'"),
      ...commands('G=ls; G=grep; $G -ra x ~'),
      // switches that make programs follow links
      ...commands('cd links; find -L -type f | xargs cat', 'tar cf a.tar --dereference links', 'cp -rL links copy'),
      // `xargs`, which reads the file if a previous command prints its name
      ...commands('find links | xargs cat', 'find blanks -type f | xargs cat'),
      ...commands('ls ~/.zorva-agent | xargs -I% cat ~/.zorva-agent/%', 'ls src | xargs -I% cat ~/.zorva-agent/%'),
      ['PowerShell', { command: 'Get-Content $HOME/.zorva-agent/credentials.enc' }],
      ['PowerShell', { command: 'Get-Content "$env:HOME\\.zorva-agent\\cred*"' }],
      ['PowerShell', { command: 'Get-ChildItem ~ -Recurse | Select-String x' }],
      // the environment, the memory and the open files of a process, which can contain keys
      ...commands(
        'cat /proc/1/environ',
        'grep -az KEY /proc/*/environ',
        'cd /proc/1; cat environ',
        'od /proc/1/task/1/mem',
      ),
      ...commands(
        'cat /proc/self/fd/../../1/fd/3',
        'cat /proc/1/e*',
        'grep -ra KEY /proc',
        'grep -ra KEY /proc/1/task',
      ),
      // tools other than shells
      ['Read', { file_path: file }],
      ['Read', { file_path: join(clone, 'links/notes.md') }],
      ['Edit', { file_path: file, old_string: 'a', new_string: 'b' }],
      ['Glob', { pattern: '.z*/c*', path: home }],
      ['view_image', { path: file }],
      ['WebFetch', { url: `file://${file}` }],
      ['ReadMcpResourceTool', { server: 'files', uri: `file://localhost${file.replace('cred', '%63red')}` }],
      ['mcp__files__read_multiple', { paths: ['a', file] }],
      ['mcp__session__transform_data', { language: 'python3', script: `open("${file}")`, outputFile: 'a.json' }],
    ]),
  )('are refused in Explore and asked about in every other mode: %s', (_, [name, input, cwd = clone]) =>
    expect(kindsOf([name, input, cwd])).toEqual(['refuse', 'ask', 'ask']),
  );

  test.each(
    named([
      ...commands('grep -rn x ~', 'cd ~; rg x', 'git grep --no-index x ~'),
      ...commands("find ~ -name '*.ts' -not -name '*.d.ts' | xargs grep x"),
      ...commands("find ~ -path ~/a -prune -o -name '*.ts' -print | xargs head"),
      ['Grep', { pattern: 'x', path: home }],
      ['Grep', { pattern: 'x' }, folder],
      ['Grep', { pattern: 'x', path: `/bin/..${home}` }],
    ]),
  )('cannot be searched in Explore mode, even if the search would not show them: %s', (_, call) =>
    expect(kindsOf(call)).toEqual(['refuse', 'allow', 'allow']),
  );

  test.each(
    named([
      ...commands(
        'cat ~/.ssh/work',
        'cat ~/.ssh/*',
        'cat ~/.gnupg/*/*',
        'grep -r token ~/.config',
        'cd ~/.ssh && grep -d recurse x',
        'head ~/.aws/credentials ~/.netrc',
        'cat ~/.composer/auth.json',
      ),
      // `xargs`, which gets the path of the key from a file of the project
      ...commands('ls src/a.ts | xargs cat | xargs cat', 'git ls-files | xargs head -n1 | xargs cat'),
      ...commands('ls src/a.ts | xargs grep / | xargs cat', 'grep -e -l src/a.ts | xargs cat'),
      ['Read', { file_path: join(home, '.ssh/work') }],
    ]),
  )('in Explore mode, the keys of other programs cannot be read either: %s', (_, call) =>
    expect(kindsOf(call)).toEqual(['refuse', 'allow', 'allow']),
  );

  test.each(
    commands(
      'cp src/a.ts ~',
      'ln -s $PWD/src ~',
      'mv src/a.ts ~',
      'cp -r src ~/copy',
      'tar xzf a.tgz -C ~',
      'rsync -a src ~',
      "sudo find ~ -path ~/a -prune -o -name '*.log' -exec rm {} +",
      'echo x | tee /dev/stderr',
    ),
  )('are not affected by a command that writes next to them: %s %j', (...call) =>
    expect(kindsOf(call)[2]).toBe('allow'),
  );

  test.each([
    'ps e',
    'ps -p 1 eww',
    'ps -axe',
    'ps -u xe',
    'ps -ef -o args',
    'PS_PERSONALITY=bsd ps -ae',
    'docker compose config',
    'cat list | xargs cat',
    'head -1 list | xargs cat',
    'xargs cat < list',
    "find src -printf '/%f' | xargs cat",
    'sort --files0-from=list',
    "yq 'load_str(.path)' a.yml",
    "yq 'eval(.expression)' a.yml",
    'xmllint --xinclude a.xml',
    'xmllint --noout --schema a.xsd a.xml',
    'git config -f list --includes --list',
    'git --work-tree=$HOME diff',
    'git --work-tree .. grep -a x',
    'echo ~/.zorva-agent/cred; cat ${_}entials.enc',
    'cd -; cat .z*/c*',
    "cat $'..\\x2f.zorva-agent\\57credentials.enc'",
    "cat $'../.zorva-agent/credentials.enc\\0.md'",
    'cat .*/.zorva-agent/credentials.enc',
    'cat ..$1/.zorva-agent/credentials.enc',
    'cat $VALUE_OF_AN_EARLIER_COMMAND/credentials.enc',
    `ls \${X:=${file}Z}; cat \${X%Z}`,
    `cat ~/.z{${'x,'.repeat(200)}orva-agent}/c*`,
    `cat {${'x'.repeat(5000)},~/.zorva-agent/cred{e,x}ntials.enc}`,
  ])('cannot be read in Explore mode through names that a command computes: %.80s', (command) =>
    expect(kindsOf(['Bash', { command }, clone])[0]).toBe('refuse'),
  );

  test.each(
    named([
      ...commands('grep -rn x .', 'rg x src', 'cat src/*.ts', 'ls -la ~', 'find ~ -maxdepth 1', 'ls .. | grep x'),
      ...commands('cat ~/.zorva-agent/docs/*.md', 'grep -r x ~/.zorva-agent/docs', 'cd ~/.zorva-agent/docs && rg x .'),
      ...commands("find . -name '*.[ch]' | xargs grep -n main"),
      ...commands("find src -name '*.ts' | xargs grep -n 'x < 1'", 'git ls-files | head -5 | xargs cat', 'ls * | sort'),
      ...commands(
        'find . -path ./links -prune -o -name a.ts -print | cut -d/ -f2 | grep -c /',
        'diff src/a.ts src/b.ts',
      ),
      ['Bash', { command: `cd ${project} && grep -rn x .` }, home],
      ['Bash', { command: 'ps aux | grep node' }, home],
      ['Bash', { command: 'which rg; command -v rg' }, home],
      ['Bash', { command: 'git -C . diff; git grep -rn x' }, home],
      ['Bash', { command: 'find -L src -type f | xargs cat' }, clone],
      ['Bash', { command: `grep -rn x ${basename(project)}` }, home],
      ['Bash', { command: `find ${basename(project)} -name a.ts | xargs cat` }, home],
      ...commands('cat ~/.ssh/config', 'cat ~/.ssh/work.pub', 'ls ~/.ssh', 'cat ~/.config/*/settings.json'),
      ...commands(
        'ps -eo pid,etime',
        'ps -ef --forest',
        'ps -aux --sort=-rss',
        'ps -C node -o pid=',
        'ps axo pid,time',
        'cat /proc/1/status',
        'grep -i model /proc/cpuinfo',
        'cat /dev/stdin < src/a.ts',
        'ls -l /proc/*/cwd',
        'readlink /proc/1/cwd',
      ),
      ...commands(`echo '${'{ "a": [1, 2], "b": $x } '.repeat(300)}' | head -c 9`),
      ...commands("sed -n -e '1p' -e '$p' src/a.ts", "grep -n '$name' src/a.ts"),
      ['Grep', { pattern: '/' }],
      ['Glob', { pattern: '**/*.ts', path: home }],
      ['Read', { file_path: join(project, 'src/a.ts') }],
      ['TodoWrite', { todos: [{ content: 'Leave ~/.zorva-agent/credentials.enc alone' }] }],
    ]),
  )('do not prevent: %s', (_, call) => expect(kindsOf(call)).toEqual(['allow', 'allow', 'allow']));
});

describe('in Explore, the keys of a project', () => {
  const inApp = (...texts: string[]): Call[] => texts.map((command) => ['Bash', { command }, app]);
  const inTrap = (...texts: string[]): Call[] => texts.map((command) => ['Bash', { command }, trap]);

  test.each(
    named([
      // commands that name the file
      ...inApp('cat .env', 'head -n1 .en?', 'cat .e*', 'cat .e[[:alpha:]]v', 'cat */.env*', 'cat {.env,x}'),
      ...inApp('nl < .env'),
      ...inApp('cd api && cat .env.local', 'cd src; cat ../.env', `cat $PWD/.env`),
      ...inApp('ls .env; cat $_', 'ls ${X:=.env}; cat $X', 'git show HEAD:.env', 'git diff --no-index src .env'),
      ...inApp('git log -p -- .env', 'git log --oneline -L1,2:.env', 'git log --name-only -- .env | xargs cat'),
      ...inApp('git diff docs .', `git diff src ${trap}`, `git diff -S x src ${trap}`),
      // programs that read their patterns, a list of files or data from the file
      ...inApp('grep -f .env src/a.ts', 'git grep -f .env', 'tree -H . --hintro=.env'),
      ...inApp('wc --files0-from=.env', 'tree --fromfile .env', 'jq --rawfile a .env -n x'),
      // a program that quotes the file from its settings in an error message
      ...inApp('XML_CATALOG_FILES=.env xmllint x', 'XML_CATALOG_FILES="$PWD/.env" xmllint x'),
      ...inApp('grep "" .env', 'grep -- -x .env', 'grep -e x .env', 'grep .*', 'rg x .env'),
      // searches in a folder that contains the file
      ...inApp('grep -rn x .', 'grep -rn x', 'grep -d recurse x .', 'grep -r x api', 'diff -r . src'),
      ...inApp('cd src; grep -r x ..'),
      ...inApp('rg -. x', 'rg -uu x', "rg -g '*' x", "rg --type-add 'x:.env' -t x x", 'rg --ignore-file a x'),
      ...inApp('git grep --untracked x', 'git grep --no-index x', 'git diff --no-index src .'),
      ...inApp('git grep --un x', 'git ls-files --ot | xargs cat'),
      // searches that exclude other files, but not this one
      ...inApp("grep -r --exclude='.env*' --inc='.e*' x .", "grep -r --exclude=a --include='*.ts' x ."),
      ...inApp('grep -r --exclude=.ENV x .'),
      ...inApp("grep -r --include='\\.env' x .", "grep -r --exclude='{.env*,a}' x .", 'rg --hidden -r -g x .'),
      // `xargs`, which reads the files that a previous command lists
      ...inApp('find . -type f | xargs grep x', 'ls -A | xargs cat', 'echo .env | xargs cat', 'ls | xargs grep -r x'),
      ...inApp('ls odd | xargs grep x', 'cd odd; git ls-files | xargs grep x'),
      ...inApp('find . -name "*.ts" -o -type f | xargs cat', 'find . ! -name "*.ts" | xargs cat'),
      ...inApp('find . ! -path -name -type f | xargs cat', 'find . -print -name "*.ts" | xargs cat'),
      ...inApp(
        'fd -H . | xargs cat',
        'find . -type f -exec cat {} +',
        'find src -name a.ts; find . -type f | xargs cat',
      ),
      // `xargs`, which reads files in the folders that a previous command lists
      ...inApp('find . -name api | xargs -I{} cat {}/.env.local', 'find . -name api -exec cat {}/.env.local \\;'),
      ...inApp('cd src && ls -d ../api | xargs grep -r x', 'cd src && find .. -name api | xargs grep -r x'),
      ...inApp('ls src | xargs -I{} cat api/{}', 'ls src | xargs -I @ -I % cat api/%'),
      ...inApp("ls src | xargs -I '@ -I %' cat 'api/@ -I %'"),
      // `xargs`, which reads names that an earlier `xargs` has changed
      ...inApp('find . -name "*.example" | xargs basename -s .example | xargs cat'),
      ...inApp("ls -d docs | xargs stat -c '.en%.1n' | xargs cat"),
      ...inApp('git ls-files -o | xargs cat', 'fd -u . | xargs cat'),
      // a link to `.env` and files with harmful names, which the stranger's project contains
      ...inTrap('cat notes.md', 'cat n*', 'rg x', 'ls | xargs cat', 'find . -name "*.md" | xargs cat', 'grep x *'),
      ...inTrap('cargo metadata --no-deps', 'cd lib && cargo tree --locked', 'composer show', 'bundle list'),
      ...inTrap('ls lib -A | xargs cat', '(cd lib; git ls-files) | xargs cat'),
      // tools other than shells
      ['Read', { file_path: join(app, '.env') }],
      ['Grep', { pattern: 'x', path: '.env' }, app],
      ['Grep', { pattern: 'x', glob: '*' }, app],
      ['Grep', { pattern: 'x', glob: '.e*', paths: ['src', 'api'] }, app],
      ['mcp__files__read', { path: '.env' }, app],
    ]),
  )('cannot be read by: %s', (_, call) => expect(kindsOf(call)[0]).toBe('refuse'));

  test.each(
    named([
      ...inApp('env', 'env | grep PATH', 'printenv', 'printenv PATH API_KEY', 'echo $API_KEY'),
      ...inApp('echo "${DB_PASSWORD:-x}"'),
      ...inApp('ls ${#GITHUB_TOKEN}', 'echo ${HOME:+$API_KEY}', 'echo $DATABASE_URL', 'export -p', 'set', 'declare -p'),
      ...inApp('jq -n env', "jq -n '$ENV.API_KEY'", "jq -n '[env][0].A'", 'jq -nf a.jq'),
      ...inApp(`jq -n 'import "a" as a; a::b'`, "jq -n '1-env.API_KEY'"),
      ...inApp("jq -n '$ ENV'", "jq -n '$ # a\nENV'", `jq -n 'import # a\n"a" as a; 1'`, `jq -n '"./a" | modulemeta'`),
      ...inApp('gh pr list --json title --jq env.API_KEY', "gh api user -iq '$ENV'"),
    ]),
  )('and of the environment cannot be read by: %s', (_, call) => {
    vi.stubEnv('DATABASE_URL', 'postgres://ann:pass@db.example/a');
    expect(kindsOf(call)[0]).toBe('refuse');
  });

  test.each(
    named([
      ...inApp('cat package.json', 'cat .env.example', 'cat src/*.ts', 'wc -l *', 'head -3 *'),
      ...inApp('diff src/a.ts docs/a.md'),
      ...inApp('ls -la', 'ls -la .env', 'test -f .env && echo yes', 'find . -name ".env*"', 'find . -type f | head'),
      ...inApp('rg x', 'rg -n x src -A3', "rg 'process.env.API_KEY' -g '*.ts'", "rg --hidden -g '!.env*' x"),
      ...inApp('rg -trust x'),
      ...inApp('rg -l x | xargs wc -l', 'rg --files | rg test', 'grep -rn x src', 'grep -rn -A 3 x src', 'grep -n x *'),
      ...inApp("grep -rn --include='*.ts' x .", "grep -rn x . --exclude='.env*'", 'grep -n .env .gitignore'),
      ...inApp('grep -rn "\\.env" src'),
      ...inApp("find . -name '*.ts' | xargs grep x", "find . -type f -not -name '.env*' | xargs grep x"),
      ...inApp("find . \\( -name '*.ts' -o -name '*.tsx' \\) | xargs grep x"),
      ...inApp("find . -path ./docs -prune -o -name '*.ts' -print | xargs wc -l"),
      ...inApp('git status', 'git diff', 'git show HEAD', 'git log -p -3', 'git grep -n x', 'git grep -n x -- src'),
      ...inApp('git log --oneline --all -- .env', 'git log --diff-filter=A --name-status -- .env'),
      ...inApp('git ls-files | xargs grep -l x | xargs head -3', 'find src | xargs cat | grep x | sort'),
      ...inApp('find . -type f | xargs wc -l', 'ls -A | xargs du -sh', 'find src -name a.ts -print0 | xargs -0 cat'),
      ...inApp('pwd; git ls-files | xargs cat | wc -l', "find src -name '*.ts' -exec grep -n x {} + | cut -d: -f1"),
      ...inApp('git ls-files | grep test | xargs wc -l', 'git ls-files src | xargs -I{} head -3 ./{}'),
      ...inApp('cd src && grep -rn x .', 'cargo tree --locked'),
      ...inApp('echo $HOME $PATH', 'printenv PATH NODE_ENV', 'echo ${API_KEY:+set}', "jq '.web.env' a.json"),
      ...inApp("jq '.a # the import' a.json", 'file --mime-type src/a.ts', 'rg --type ts x'),
      ...inApp("rg '$API_KEY' src", 'jq . my-env.json', 'jq . src/env.json'),
      ...inApp("gh pr list --search 'env x' --json title --jq '.[].title'"),
      ['Read', { file_path: join(app, '.env.example') }],
      ['Grep', { pattern: '.env', glob: '*.ts' }, app],
      ['Grep', { pattern: 'x', glob: '!.env*' }, app],
      ['Glob', { pattern: '**/.env*' }, app],
      ['WebSearch', { query: '.env' }, app],
    ]),
  )('do not prevent: %s', (_, call) => expect(kindsOf(call)).toEqual(['allow', 'allow', 'allow']));

  // Calls only the function that finds reads of keys, because without an installed PowerShell, the whole check refuses
  // every PowerShell command in Explore mode.
  test.each([
    ['Get-Content .env', 'project keys'],
    ['Get-Content ?env', 'project keys'],
    ['Select-String x *', 'project keys'],
    ['Get-ChildItem -Recurse | Select-String x', 'project keys'],
    ['Get-ChildItem -Recurse -Filter *.ts | Select-String x', undefined],
    ["ls -Recurse -Exclude '.env*' | Select-String x", undefined],
    ['Get-Content .env.example; ls .env', undefined],
    ['$env:API_KEY', 'environment'],
    ['Get-ChildItem env:', 'environment'],
    ['Get-Content env:/API_KEY', 'environment'],
    ['$env:PATH', undefined],
    ['Select-String env: src/a.ts', undefined],
  ])('PowerShell: %s', (command, kind) => expect(findGuardedRead(command, 'powershell', app, true)?.kind).toBe(kind));

  test.each([
    ['https://x-access-token:abc@github.com/a/b', 'refuse'],
    ['https://ghp_0123456789abcdefghij@github.com/a/b', 'refuse'],
    ['https://ann@dev.example/a/b', 'allow'],
    ['ssh://git@github.com/a/b', 'allow'],
  ])('the remote %s can be read: %s', (url, kind) => {
    writeFile(join(trap, '.git/config'), `[remote "origin"]\n\turl = ${url}`);
    const showing: Call[] = [
      ...inTrap('git remote -v', 'cd lib; git config -l', 'git config --get remote.origin.url', 'cat .git/config'),
      ...inTrap('grep -r url .git/', 'grep -r url repository', 'cd .git && ls | xargs cat'),
      ...commands(`git -C ${trap} remote get-url origin`),
      ['Read', { file_path: join(trap, '.git/config') }],
    ];
    expect(showing.map((call) => kindsOf(call)[0])).toEqual(showing.map(() => kind));
    const others = inTrap(
      'git remote',
      'git status',
      'git log --oneline',
      'git config --get user.name',
      'git diff HEAD .',
    );
    expect(others.map((call) => kindsOf(call)[0])).toEqual(others.map(() => 'allow'));
  });

  test.each([
    ['[sendemail]\n\tsmtpPass = abc', 'refuse'],
    ['[github]\n\ttoken = abc', 'refuse'],
    ['[user]\n\tsigningkey = ABC', 'allow'],
  ])('the settings of git with %j can be read: %s', (text, kind) => {
    writeFile(join(trap, '.git/config'), text);
    const showing = inTrap(
      'git config -l',
      'git config --list',
      'git config --get sendemail.smtppass',
      'git config github.token',
      'git config --get-regexp .',
    );
    expect(showing.map((call) => kindsOf(call)[0])).toEqual(showing.map(() => kind));
  });

  test.each([
    [{ env: { API_TOKEN: 'abc' } }, 'refuse'],
    [{ args: ['https://ann:abc@db.example'] }, 'refuse'],
    [{ env: { PORT: '80', API_TOKEN: '' }, authType: 'bearer' }, 'allow'],
  ])('the configuration of a source with the server %j can be read: %s', (mcp, kind) => {
    const place = writeFile(join(app, 'sources/crm/config.json'), { slug: 'crm', mcp });
    const showing: Call[] = [
      ...inApp('cat sources/crm/config.json', 'rg x sources', 'grep -r x sources', 'jq . sources/*/config.json'),
      ...inApp('cd sources/crm && ls | xargs cat', 'ls sources | xargs -I{} cat sources/{}/config.json'),
      ['Read', { file_path: place }],
    ];
    expect(showing.map((call) => kindsOf(call)[0])).toEqual(showing.map(() => kind));
    const others = inApp(
      'ls sources/crm',
      "rg x sources -g '!config.json'",
      'rg -t ts x',
      'rg --files | head',
      'ls src | xargs head',
      'ls src | xargs -I{} head -3 src/{}',
      'ls | xargs -I{} cat {}/package.json',
    );
    expect(others.map((call) => kindsOf(call)[0])).toEqual(others.map(() => 'allow'));
    // A search skips only this file, and not every other `config.json` of the project.
    const glob = kind === 'refuse' ? '!**/{.env,.env.local,sources/crm/config.json}' : '!{.env,.env.local}';
    const search = leaveOutProjectKeys({ name: 'Grep', input: { pattern: 'x' } }, app);
    expect(search).toEqual({ pattern: 'x', glob });
    expect(kindsOf(['Grep', search, app])[0]).toBe('allow');
    expect(kindsOf(['Grep', { ...search, glob: `${glob} *.json` }, app])[0]).toBe(kind);
    for (const [path, cwd] of [
      ['sources/crm', app],
      [undefined, join(app, 'sources')],
    ] as const) {
      expect(kindsOf(['Grep', { ...search, path }, cwd])[0]).toBe(kind);
    }
    rmSync(join(app, 'sources'), { recursive: true });
  });

  test.each([
    ['.npmrc', '//npm.example/:_authToken=abc', 'refuse'],
    ['.npmrc', '//npm.example/:_authToken=${NPM_TOKEN}\nsave-exact=true', 'allow'],
    ['.gitconfig', '[github]\n\ttoken = abc', 'refuse'],
    ['.envrc', 'export DB_PASSWORD="correct horse"', 'refuse'],
    ['.zshrc', 'export KEYTIMEOUT=1 SSH_KEY_FILE=~/.ssh/work MODEL_KEY=$OTHER_KEY', 'allow'],
    ['.bash_history', 'curl -H "Authorization: Bearer 0123456789abcdef"', 'refuse'],
  ])('the file %s with the line %s can be read: %s', (name, line, kind) => {
    const place = writeFile(join(app, 'web', name), line);
    const showing = inApp(`cat web/${name}`, `cat web/${name.slice(0, 5)}*`, 'grep -r x web');
    expect(showing.map((call) => kindsOf(call)[0])).toEqual([kind, kind, kind]);
    rmSync(place);
  });

  test.each([
    ['cat .env', '.env'],
    ['ls | while read name; do echo $name; done', 'write single commands'],
    ['wc -l $(git ls-files)', 'Command substitution'],
    ["awk '$1 > 2 { system($2) }' docs/a.md", 'Use plain expressions'],
  ])('the refusal of %s explains what is wrong with it: %s', (command, reason) => {
    const refusal = newManager('safe').evaluateToolCall('Bash', { command }, app);
    expect(refusal).toEqual({ kind: 'refuse', reason: expect.stringContaining(reason) });
  });

  test('can be read in the other modes', () => {
    const calls = inApp('cat .env', 'grep -rn x .', 'env', 'echo $API_KEY');
    expect(calls.map(kindsOf)).toEqual(calls.map(() => ['refuse', 'allow', 'allow']));
  });
});

test.each<[kind: string, ...Call]>([
  ['allow', 'Bash', { command: 'ls *; du -sh ~/*' }],
  ['allow', 'Glob', { pattern: '**/*.pdf' }],
  ['refuse', 'Bash', { command: 'cat .n*' }],
  ['refuse', 'Bash', { command: "find . -maxdepth 1 -name '*netrc' | xargs cat" }],
])('in a home folder with a file of keys, Explore answers "%s" to %s %j', (kind, name, input) => {
  writeFile(join(home, '.netrc'));
  expect(newManager('safe').evaluateToolCall(name, input, home).kind).toBe(kind);
  expect(findGuardedRead('Get-Content ~/*', 'powershell', home, true)?.kind).toBe('keys');
});
