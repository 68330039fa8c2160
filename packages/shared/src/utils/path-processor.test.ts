import { mkdirSync, mkdtempSync, realpathSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { followLinks } from './links.ts';
import { isReadTwoWaysByWindows, PathProcessor } from './path-processor.ts';

const paths = new PathProcessor({ homeDir: '/home/$&' });

test.each([
  ['~', '/home/$&'],
  ['~/a', '/home/$&/a'],
  ['~bob/a', '~bob/a'],
  ['$HOME/~', '$HOME/~'],
])('the tilde in %s is replaced only if it means the own home folder', (path, expanded) =>
  expect(paths.expandTilde(path)).toBe(expanded),
);

test('a path is resolved through all its links, even if the file does not exist yet', () => {
  const folder = realpathSync(mkdtempSync(join(homedir(), 'links-')));
  const at = (path: string) => `${folder}/${path}`;
  mkdirSync(at('real/inner'), { recursive: true });
  symlinkSync('real/inner', at('linked'));
  symlinkSync('linked/../new.md', at('dangling'));
  symlinkSync('circle', at('circle'));
  const processor = new PathProcessor({ homeDir: folder });

  expect(
    ['linked/a/b', 'linked/../a', 'dangling', 'missing/../a', 'circle'].map((path) => followLinks(at(path))),
  ).toEqual([at('real/inner/a/b'), at('real/a'), at('real/new.md'), at('a'), null]);
  expect(['~/linked/a', '~/dangling', '~'].map((path) => processor.findFile(path))).toEqual([
    at('real/inner/a'),
    at('real/new.md'),
    folder,
  ]);
  // These paths are relative, lead in a circle, or mean different files to different programs.
  const unclear = ['~/linked/../a', 'a', '~bob/a', '~/a\\b', '~/circle', '~/own', '~/own/../a'];
  symlinkSync('/proc/self/cwd/..', at('own'));
  expect(unclear.map((path) => processor.findFile(path))).toEqual(unclear.map(() => null));
  expect(processor.findFiles(at('linked/../a'))).toEqual([at('real/a'), at('a')]);
});

test.each([
  ['/proc/self/cwd/../a', '/proc/self/cwd'],
  ['/proc/thread-self/../../root/a', '/proc/self/root'],
  ['/proc/1/task/1/cwd', '/proc/1/task/1/cwd'],
  ['/proc/self/../self/status', '/proc/self/status'],
])('%s is followed only as far as it leads to the same file for every program', (path, file) =>
  expect(followLinks(path)).toBe(file),
);

test('links that refer to each other many times are resolved quickly', () => {
  const folder = realpathSync(mkdtempSync(join(homedir(), 'links-')));
  symlinkSync('missing', join(folder, '0'));
  for (let link = 1; link <= 30; link++) {
    symlinkSync(`${link - 1}/../${link - 1}/../${link - 1}`, join(folder, String(link)));
  }
  const known = new Map<string, string>();
  const follow = (link: string) => followLinks(join(folder, link), known);
  expect(['30', '2', '30/a', '2/a'].map(follow)).toEqual([
    null,
    join(folder, 'missing'),
    null,
    join(folder, 'missing/a'),
  ]);
});

test.each([
  [String.raw`C:\Users\me\..\a b.md`, false],
  [String.raw`\\server\share\.hidden\console.md`, false],
  [String.raw`C:\a\x.md::$DATA`, true],
  [String.raw`C:\a\x.md. `, true],
  [String.raw`C:\a.\x.md`, true],
  [String.raw`C:\a\NUL.md`, true],
  [String.raw`\\?\C:\a\x.md`, true],
])('Windows may take %s for another file: %s', (path, expected) => expect(isReadTwoWaysByWindows(path)).toBe(expected));

test.each([
  ['~/.zorva-agent/workspaces/w/skills/tidy/SKILL.md', true, 'md'],
  ['~/.zorva-agent/preferences.json', true, 'json'],
  ['~/.zorva-agent/../theme/theme.json', false, 'json'],
  ['app/Cargo.toml', true, 'toml'],
  ['app/.env.local', true, 'env'],
  ['app/.env.d/notes', false, null],
  ['app/.envoy.YML', false, 'yaml'],
])('%s', (path, isConfig, type) => {
  expect([paths.isConfigFile(path), paths.getConfigType(path)]).toEqual([isConfig, type]);
});

test('a relative path is inside the current folder, unless it leaves it with ".."', () => {
  expect(['a/b', '../a'].map((path) => paths.isWithinDirectory(path, process.cwd()))).toEqual([true, false]);
});
