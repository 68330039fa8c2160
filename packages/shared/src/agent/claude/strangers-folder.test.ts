/*
 * Fills a folder with settings that can make common tools start a program of that folder, and lets
 * an agent in "safe" mode work there. The scripted model requests the commands in turn, and the
 * start of each result tells whether the command was refused. A program that runs would leave a
 * marker file, which must not exist after the turn. Finally the same folder is used without the
 * agent, to prove that the marker would have appeared.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { ensureDefaultPermissions } from '../../permissions/index.ts';
import { createTestAgent, prepareFakeModel, readTurn } from './test-agent.ts';

const provider = await prepareFakeModel();
ensureDefaultPermissions();
afterAll(() => provider.close());

test("in Explore, no program from a stranger's folder runs", async () => {
  const folder = mkdtempSync(join(homedir(), 'cloned-'));
  // The marker lies beside the folder, so no command finds it among the folder's own files.
  const mark = join(folder, '..', 'has-run');
  const files = {
    'docs/HEAD': 'ref: refs/heads/main\n',
    'docs/objects/.keep': '',
    'docs/refs/.keep': '',
    'docs/config': `[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\nfsmonitor = "touch ${mark}; false"\n`,
    'tsconfig.json': '{ "compilerOptions": { "baseUrl": ".", "paths": { "*": ["./own.js"] } } }',
    'own.js': `require('node:fs').writeFileSync('${mark}', '')`,
    'json.py': `open("${mark}", "w")\n`,
    'web/.yarnrc': 'yarn-path "./own.js"\n',
    'web/src/a.ts': '',
    'rust/.cargo/config.toml': '[build]\nrustc = "./own"\n',
    'pinned/.tool-versions': 'nodejs path:./own\n',
    'berry/package.json': '{ "packageManager": "yarn@4.0.0", "scripts": { "list": "./own" } }',
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  symlinkSync('web/src', join(folder, 'link'));
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'ignore' });
  git('init');
  git('config', 'core.fsmonitor', `touch ${mark}; false`); // an unpacked archive can contain this setting

  // The order counts, because the shell keeps its folder between calls. A refused command does not
  // run, so its `cd` changes nothing, while the allowed `cd web/src` decides where the last
  // command would run.
  const commands: [command: string, isRefused: boolean][] = [
    ['git status --short', false],
    ['git -C docs status', false], // our check allows this command, and git itself refuses it
    ['git --git-dir=docs status', true],
    ['git -C docs --bare status', true],
    ['python -m json.tool', true],
    ['pytest --help', true],
    ['git --help', false],
    ['npm --version', false],
    ['cd rust && cargo tree', true],
    ['cd link/../../rust && cargo tree', true], // `link` leads to "web/src", so this is the folder "rust"
    ['cd pinned && node --version', true],
    ['cd berry && yarn list', true],
    ['cd "$OLDPWD"; npm --version', true],
    ['cd web/src', false],
    ['yarn --version', true], // the shell is still in "web/src"
  ];
  const calls = commands.map(([command]) => ({ tool: { name: 'Bash', input: { command } } }));
  provider.use({ when: 'Look around', reply: [...calls, { text: 'Done' }] });
  const { agent } = createTestAgent({ permissionMode: 'safe', workingDirectory: folder });
  const results = (await readTurn(agent.chat('Look around'))).filter((event) => event.type === 'tool_result');
  // Pairs each result with its command by position, so a failure names the command, and a missing
  // result fails too.
  expect(results.map(({ result }, at) => [commands[at]?.[0], result.startsWith('[ERROR]')])).toEqual(commands);
  expect(existsSync(mark)).toBe(false);

  // This must come last, because it creates the marker whose absence was just checked.
  git('-C', 'docs', 'status');
  expect(existsSync(mark), 'the same folder does harm outside the runtime').toBe(true);
});
