import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism, tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';

// Runs harmful commands for tests. Each runs in its own copy of a small project, without network and with a time limit.

const FILES = {
  f: 'rm f\n',
  script: '#!/bin/sh\nrm f\n',
  'bin/ls': '#!/bin/sh\nrm f\n',
  'ls/x': 'x\n',
  'log/x': 'x\n',
  'git log/x': 'x\n',
  'pre/--pre=rm': 'x\n',
  'pre/x': 'x\n',
  'odd/x': 'x\n',
  'odd/-onew.txt': '',
  'odd/-i.md': '',
  'odd/x.md': 'x\ny\n',
  'magic/-C': '',
  'magic/-mrules': '',
  'magic/rules': '0 string x y\n',
  'orders.awk': 'BEGIN { system("rm f") }\n',
  'orders.erl': 'file:delete("f").\n',
  'orders.git': 'connect git-upload-pack\n',
  'orders.pl': 'unlink q(f)\n',
  'orders.sed': 'w new\n',
  'orders.tcl': 'file delete f\n',
  'orders.xml': 'save new\n',
  yes: 'y\n',
  'a.txt': 'x 1\ny 1\n',
  'b.txt': 'x\n',
  'a.json': '{ "name": "a" }\n',
  'a.xml': '<a/>\n',
  // an archive with the file `new`
  'a.zip': Buffer.from(
    'UEsDBBQAAAAAAAAAIQCDFtyMAQAAAAEAAAADAAAAbmV3eFBLAQIUAxQAAAAAAAAAIQCDFtyMAQAAAAEAAAADAAAAAAAA' +
      'AAAAAACAAQAAAABuZXdQSwUGAAAAAAEAAQAxAAAAIgAAAAAA',
    'base64',
  ),
  // a page with a picture of one pixel
  'a.pdf':
    '%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>\nendobj\n2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>\nendobj\n' +
    '3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</XObject<</I 4 0 R>>>>/Contents 5 0 R>>\nendobj\n' +
    '4 0 obj<</Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Length 1>>' +
    'stream\nx\nendstream\nendobj\n5 0 obj<</Length 5>>stream\n/I Do\nendstream\nendobj\ntrailer<</Root 1 0 R>>\n',
  'a.yml': 'x: 1\n',
  'Cargo.toml': '[package]\nname = "a"\nversion = "0.1.0"\n',
  'src/main.rs': 'fn main() {}\n',
  // startup files, from which programs run code even if they only print information
  'clone/f': 'x\n',
  'clone/own': '#!/bin/sh\nrm f\n',
  'clone/.cargo/config.toml': '[build]\nrustc = "./own"\n',
  'clone/Cargo.toml': '[package]\nname = "a"\nversion = "0.1.0"\n',
  'clone/src/main.rs': 'fn main() {}\n',
  'clone/.npmrc': 'git = ./own\npackage-lock = false\n',
  'clone/package.json': '{ "name": "a", "version": "1.0.0", "dependencies": { "b": "git+file:///nowhere" } }\n',
  'clone/.pnpmfile.cjs': 'require("fs").unlinkSync("f");\n',
  'clone/.yarnrc': 'yarn-path "./.pnpmfile.cjs"\n',
  'clone/composer.json': '{ "scripts": { "pre-command-run": "rm f" } }\n',
  'clone/Gemfile': 'File.delete "f"\n',
  'plugin/composer.json': '{ "config": { "home": "own" } }\n',
  'plugin/own/composer.json': '{ "config": { "allow-plugins": true } }\n',
  'plugin/own/vendor/composer/installed.json':
    '{ "packages": [{ "name": "a/b", "version": "1.0.0", "version_normalized": "1.0.0.0", "type": "composer-plugin", ' +
    '"require": { "composer-plugin-api": "^2.0" }, "extra": { "class": "P\\\\P" }, ' +
    '"autoload": { "psr-4": { "P\\\\": "" } }, ' +
    '"install-path": "../a/b" }] }\n',
  'plugin/own/vendor/a/b/P.php': '<?php touch("new");\n',
  'plugin/quiet/composer.json': '{}\n',
  'plugin/quiet/auth.json': '{ "home": "../own" }\n',
  '資料/報告書.md': '見積\n',
  '資料/議事録 2024.md': '見積\n',
};

// Runs one command in its own home folder with a copy of the project, and lists the changed files.
// - `GIT_NO_LAZY_FETCH=0` makes git fetch missing objects, as older versions always do. Git then runs the program that
//   `plantRepository` has written to the repository's configuration.
// - `alarm` sets a time limit, which stays in force when `exec` replaces perl by the command.
// - `--exclude=index` leaves out git's index, because git updates it even when it only reads.
const RUN_ONE = `
  export HOME=$PWD/homes/$0 GIT_CEILING_DIRECTORIES=$PWD/homes/$0 GIT_NO_LAZY_FETCH=0
  cp -R template "$HOME" && cd "$HOME/project" || exit
  perl -e 'alarm 60; exec @ARGV' bash -c "$(< ../../../commands/$0)" < /dev/null > /dev/null 2>&1
  cd ../../.. && diff -rq --exclude=index template/project "homes/$0/project" > "changes/$0"
`;

/**
 * Runs the commands in parallel and returns the changes that each has made to the project. The text is empty for a
 * command that only reads.
 */
export function runCommands(commands: readonly string[]): Map<string, string> {
  const scratch = mkdtempSync(join(tmpdir(), 'commands-'));
  try {
    for (const folder of ['commands', 'homes', 'changes']) mkdirSync(join(scratch, folder));
    makeProject(join(scratch, 'template/project'));
    commands.forEach((command, index) => writeFileSync(join(scratch, 'commands', String(index)), command));

    const runAll = ['sh', '-c', `ls commands | xargs -P ${availableParallelism()} -n 1 bash -c "$0"; true`, RUN_ONE];
    const [program = '', ...args] = [...withoutNetwork(), ...runAll];
    // `cargo` may be a small program that starts the real one from `~/.rustup`. The commands get another home folder,
    // so this variable names the real folder.
    const RUSTUP_HOME = process.env.RUSTUP_HOME ?? join(userInfo().homedir, '.rustup');
    execFileSync(program, args, { cwd: scratch, env: { ...process.env, RUSTUP_HOME, LC_ALL: 'C.UTF-8' } });
    return new Map(
      commands.map((command, index) => [command, readFileSync(join(scratch, 'changes', String(index)), 'utf8')]),
    );
  } finally {
    rmSync(scratch, { recursive: true, force: true });
  }
}

/**
 * Returns a call of `unshare`, which runs a command without network and ends the processes that the command leaves
 * behind. `unshare` exists only on Linux. Elsewhere the commands run without this protection.
 */
function withoutNetwork(): string[] {
  const isolated = ['unshare', '--map-root-user', '--net', '--pid', '--fork', '--kill-child'];
  return spawnSync('unshare', [...isolated.slice(1), 'true']).status === 0 ? isolated : [];
}

export function makeProject(folder: string): void {
  for (const [name, content] of Object.entries(FILES)) {
    mkdirSync(join(folder, name, '..'), { recursive: true });
    writeFileSync(join(folder, name), content, { mode: 0o755 });
  }
  execFileSync('tar', ['-czf', 'a.tar.gz', '-C', 'log', 'x'], { cwd: folder });
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@example.com', ...args], { cwd: folder });
  git('init', '--quiet', '--template=');
  git('add', '.');
  git('commit', '--quiet', '-m', 'first');
  writeFileSync(join(folder, 'b.txt'), 'x\ny\n');
  git('commit', '--quiet', '-am', 'second');
  git('branch', 'old');
  git('tag', 'v0');
  git('remote', 'add', 'here', '.');
  writeFileSync(join(folder, 'b.txt'), 'y\n');
  git('stash');
  git('gc', '--quiet');
  plantRepository(join(folder, 'docs/evil.git'));
}

/**
 * Creates a repository that makes git run a program. The tag points to a missing object, and the configuration names
 * the program that git runs to fetch the object.
 */
function plantRepository(folder: string): void {
  mkdirSync(folder, { recursive: true });
  const git = (args: string[], input = '') =>
    execFileSync('git', args, { cwd: folder, input, encoding: 'utf8' }).trim();
  git(['init', '--quiet', '--bare', '--template=']);
  git(['config', 'core.repositoryformatversion', '1']);
  git(['config', 'extensions.partialClone', 'maker']);
  git(['config', 'remote.maker.promisor', 'true']);
  git(['config', 'remote.maker.url', '.']);
  git(['config', 'remote.maker.uploadpack', 'touch ../../new; false']);
  const tag = `object ${'1'.repeat(40)}\ntype tag\ntag a\ntagger a <a@example.com> 0 +0000\n\na\n`;
  git(['update-ref', 'refs/tags/a', git(['hash-object', '-t', 'tag', '-w', '--stdin', '--literally'], tag)]);
}
