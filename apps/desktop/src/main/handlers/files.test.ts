/*
 * Tests which files a page may read or open, and the neighbouring requests for file search, the
 * git branch and Git Bash. The path guard is called directly for its rules and through the bridge
 * for its effect on reading. The tests create real files, links and folders under the home folder,
 * so symbolic links and permission bits behave as they do in use. Changes to environment variables
 * are undone after each test.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { storeAttachment } from '../attachments/store-attachment.ts';
import { rememberFiles } from '../chosen-folders.ts';
import { searchFiles } from '../search/file-search.ts';
import { isRunnable } from './opening.ts';
import { validateFilePath } from './path-guard.ts';
import { startHandlers } from './test-handlers.ts';

/**
 * Resolves links in the home folder itself, because the guard returns real paths and the results
 * are compared with these.
 */
const inHome = (path: string) => join(realpathSync(homedir()), path);

afterEach(() => vi.unstubAllEnvs());

// The reason matters as much as the refusal. `~bob` is not taken for a home folder, and `~/../x`
// may not climb out of one. The sensitive paths lie in places that are otherwise allowed, and
// `MySecrets.txt` shows that part of a name is enough, in any case.
test.each([
  ['notes/a.md', 'Only absolute'],
  ['~/../x', 'Only absolute'],
  ['~bob/x', 'Only absolute'],
  ['/etc/hosts', 'outside allowed directories'],
  ['~/.ssh/id_ed25519.pub', 'sensitive'],
  ['~/.aws/credentials', 'sensitive'],
  ['~/project/.env.local', 'sensitive'],
  ['~/docs/MySecrets.txt', 'sensitive'],
  ['~/sessions/one/.codex-home/auth.json', 'sensitive'],
  [join(CONFIG_DIR, 'shell/browser/Default/Cookies'), 'sensitive'],
])('the guard refuses %s', (path, reason) => expect(validateFilePath(path)).rejects.toThrow(reason));

// The second argument stands in for the platform, so the Windows rule is tested on other systems
// too.
test("on Windows the guard refuses another machine's files without contacting it", () =>
  expect(validateFilePath('\\\\host\\share\\a.png', 'win32')).rejects.toThrow('outside'));

test('the guard judges a link by its target, and ignores case where the disk does', async () => {
  // Both links lie in the home folder under harmless names, so just their targets can cause the
  // refusals.
  symlinkSync('/etc/hosts', inHome('out.txt'));
  symlinkSync(writeFile(inHome('.ssh/id_rsa')), inHome('harmless.txt'));
  await expect(validateFilePath('~/out.txt')).rejects.toThrow('outside');
  await expect(validateFilePath('~/harmless.txt')).rejects.toThrow('sensitive');
  await expect(validateFilePath('~/.SSH/other', 'darwin')).rejects.toThrow('sensitive');
  // These names resemble `.env` but must stay readable.
  for (const name of ['.envrc', '.env.example', '.env.test.sample']) {
    await expect(validateFilePath(`~/project/${name}`)).resolves.toContain(name);
  }

  const file = writeFile(inHome('disk/ann/a.md'));
  symlinkSync(dirname(file), inHome('ann'));
  // Home is now itself a link, to `disk/ann`, and the guard must still accept the file and return
  // its real path. `TMPDIR` points elsewhere, so the temporary folder cannot be what lets the file
  // through.
  vi.stubEnv('TMPDIR', inHome('elsewhere')).stubEnv('HOME', inHome('ann'));
  expect(await validateFilePath('~/a.md')).toBe(file);
});

test('the guard allows a file of any name that the user has chosen or attached, but not the file beside it', async () => {
  const chosen = writeFile(inHome('keys/cert.pem'));
  rememberFiles([chosen]);
  expect(await validateFilePath(chosen)).toBe(chosen);
  // Choosing a file allows that one path and not its folder, so a second `.pem` file is still
  // refused.
  await expect(validateFilePath(writeFile(inHome('keys/other.pem')))).rejects.toThrow('sensitive');

  // The name would be refused as sensitive, but being stored as an attachment allows it. The
  // `.env` beside it gains nothing from that.
  const { storedPath } = await storeAttachment(realpathSync(homedir()), 'one', {
    type: 'text',
    path: 'secrets.md',
    name: 'secrets.md',
    mimeType: '',
    size: 1,
    text: 'x',
  });
  expect(await validateFilePath(storedPath)).toBe(storedPath);
  await expect(validateFilePath(join(dirname(storedPath), '.env'))).rejects.toThrow('sensitive');
});

test('a page reads files in a folder that the user has chosen, but not in one that only a file or a link names', async () => {
  const { bridge, workspace } = await startHandlers();
  // Lies outside the home folder, so the file can become readable only through the user's choice.
  const outside = realpathSync(mkdtempSync('/var/tmp/chosen-'));
  onTestFinished(() => rmSync(outside, { recursive: true }));
  const file = writeFile(join(outside, '仕事/memo.md'), 'メモ');
  writeFile(join(outside, '仕事/.env'));
  symlinkSync('/etc', join(outside, '仕事/link'));
  const session = await bridge.createSession(workspace.id);
  // Naming the folder in the workspace's file must not be enough, or whoever writes that file
  // could open up any folder.
  writeFile(join(workspace.rootPath, 'config.json'), JSON.stringify({ defaults: { workingDirectory: outside } }));
  await expect(bridge.readFile(file)).rejects.toThrow('outside');

  // Chooses the inner folder. Its files become readable, but sensitive names, links that lead out
  // of it and files in the parent folder stay refused.
  await bridge.sessionCommand(session.id, { type: 'updateWorkingDirectory', dir: dirname(file) });
  expect(await bridge.readFile(file)).toBe('メモ');
  await expect(bridge.readFile(join(outside, '仕事/.env'))).rejects.toThrow('sensitive');
  await expect(bridge.readFile(join(outside, '仕事/link/hosts'))).rejects.toThrow('outside');
  await expect(bridge.readFile(join(outside, 'other.md'))).rejects.toThrow('outside');
});

test('files are read in three forms, and a refusal says what was tried', async () => {
  const { bridge } = await startHandlers();
  writeFile(inHome('scan.PDF'), '文');
  expect(await bridge.readFile('~/scan.PDF')).toBe('文');
  writeFileSync(inHome('請求.csv'), Buffer.from('90bf8b81', 'hex')); // in Shift_JIS
  expect(await bridge.readFile('~/請求.csv')).toBe('請求');
  // The type comes from the ending, whatever its case, and not from the content. The three bytes
  // e6 96 87 of the character give the base64 text `5paH`.
  expect(await bridge.readFileDataUrl('~/scan.PDF')).toBe('data:application/pdf;base64,5paH');
  expect([...(await bridge.readFileBinary('~/scan.PDF'))]).toEqual([0xe6, 0x96, 0x87]);
  await expect(bridge.readFile('a.md')).rejects.toThrow('Failed to read file: Only absolute file paths are allowed');
  // This request answers a refusal with null, where the others throw.
  expect(await bridge.readFileAttachment('/etc/hosts')).toBeNull();
  await expect(bridge.openUrl('file:///etc/hosts')).rejects.toThrow('Only http, https, mailto, ridodadoz URLs');
});

test.runIf(process.platform === 'linux')('a program or script is shown in its folder, not opened', async () => {
  const { bridge } = await startHandlers();
  // Takes the place of the system's opener and writes down what it was asked to open, so that
  // nothing really opens.
  chmodSync(writeFile(inHome('bin/xdg-open'), '#!/bin/sh\necho "$1" >> "$HOME/opened"'), 0o755);
  // The fake program comes first in `PATH`. The session bus is made unreachable, so showing a
  // folder ends up at the fake program as well.
  vi.stubEnv('PATH', inHome('bin') + delimiter + process.env.PATH).stubEnv('DBUS_SESSION_BUS_ADDRESS', 'disabled:');
  chmodSync(writeFile(inHome('data/script.txt')), 0o744);
  // The link looks like a text file, but its target is a desktop entry with an unusual spelling of
  // the ending.
  symlinkSync(writeFile(inHome('data/start.Desktop')), inHome('data/link.txt'));
  for (const name of ['report.js', 'setup.deb', 'LICENSE']) writeFile(inHome(`data/${name}`));
  for (const name of ['script.txt', 'link.txt', 'setup.deb', 'report.js', 'LICENSE', ''])
    await bridge.openFile(`~/data/${name}`);
  await bridge.openUrl('ridodadoz://note/1');
  const opened = readFileSync(inHome('opened'), 'utf8').trim().split('\n');
  const data = inHome('data');
  // The executable script, the link and the package lead to their folder, hence three times
  // `data`. The next two files are opened themselves, and the empty name is the folder.
  expect(opened).toEqual([data, data, data, `${data}/report.js`, `${data}/LICENSE`, data, 'ridodadoz://note/1']);
  // Windows runs `.js` files by itself, so the same file counts as a program there.
  expect(await isRunnable(inHome('data/report.js'), 'win32')).toBe(true);
});

test('the file search skips what is built or hidden, and ends at 50 hits or when its time is up', async () => {
  for (const path of ['src/Cart/a.ts', 'cart.md', 'build/cart.js', '.git/cart']) writeFile(inHome(`shop/${path}`));
  // The hit `src/Cart/a.ts` shows that the whole relative path is compared, not just the file
  // name. The large time limit keeps a slow machine from ending the search early.
  const found = await searchFiles(inHome('shop'), 'CART', 50_000);
  expect(found.map(({ relativePath }) => relativePath)).toEqual(['src/Cart', 'src/Cart/a.ts', 'cart.md']);
  expect(await searchFiles(inHome('nowhere'), '')).toEqual([]);

  // Here デ is stored as テ and a separate mark, while the search uses the single character, so both
  // sides must be normalized.
  writeFile(inHome('shop/データ.csv'.normalize('NFD'))); // as macOS stores it
  expect(await searchFiles(inHome('shop'), 'データ', 50_000)).toHaveLength(1);

  for (let number = 0; number < 2000; number++) mkdirSync(inHome(`many/${number}`), { recursive: true });
  writeFile(inHome('many/1/2/3/needle'));
  expect(await searchFiles(inHome('many'), '', 50_000)).toHaveLength(50);
  // The limit of 50 counts hits and not visited folders; otherwise this file among 2000 folders
  // would be missed.
  expect(await searchFiles(inHome('many'), 'needle', 50_000)).toHaveLength(1);
  expect(await searchFiles(inHome('many'), 'needle', 0)).toEqual([]);
});

test('a page can read the git branch of a folder, and can set only a valid path of Git Bash', async () => {
  const { bridge } = await startHandlers();
  // Passes a name and an address along, because a commit fails on a machine where git has no
  // identity.
  const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...args]);
  git('init', '-q', '-b', 'topic', inHome('repository'));
  git('-C', inHome('repository'), 'commit', '-q', '--allow-empty', '-m', 'First');
  expect(await bridge.getGitBranch(inHome('repository'))).toBe('topic');
  expect(await bridge.getGitBranch(inHome('nowhere'))).toBeNull();

  // Stubbed although the value is empty, so that the variable set by the handler is restored after
  // the test.
  vi.stubEnv('CLAUDE_CODE_GIT_BASH_PATH', '');
  mkdirSync(inHome('bash.exe'));
  const refused = await Promise.all(
    ['mybash.exe', 'bash.exe', 'x/bash.exe'].map((name) => bridge.setGitBashPath(inHome(name))),
  );
  expect(refused).toMatchObject([
    { error: 'Path must point to bash.exe' },
    { error: 'Path must point to a file' },
    { error: 'File does not exist at the specified path' },
  ]);
  // Spaces around the path and the case of the file name do not matter, and the setting takes
  // effect in this process at once.
  expect(await bridge.setGitBashPath(` ${writeFile(inHome('Git/BASH.EXE'))} `)).toEqual({ success: true });
  expect(process.env.CLAUDE_CODE_GIT_BASH_PATH).toBe(inHome('Git/BASH.EXE'));
});
