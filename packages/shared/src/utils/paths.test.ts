import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { expandPath, isEntryName, shortenHomePaths, toPortablePath } from './paths.ts';

const home = homedir();

test.each([
  ['~', home],
  ['~/notes', `${home}/notes`],
  ['$HOME/notes', `${home}/notes`],
  ['${HOME}/notes/../a//b', `${home}/a/b`],
  ['$HOMES/notes', '/base/$HOMES/notes'],
  ['~ann/notes', '/base/~ann/notes'],
  ['notes', '/base/notes'],
  ['/etc/./hosts', '/etc/hosts'],
  ['', ''],
])('%s expands to %s', (path, expanded) => expect(expandPath(path, '/base')).toBe(expanded));

test.each([
  [home, '~'],
  [`${home}/a b/c`, '~/a b/c'],
  [`${home}2/a`, `${home}2/a`],
  ['/srv/x/../y', '/srv/y'],
  ['~/already', '~/already'],
])('%s is stored as %s', (path, portable) => expect(toPortablePath(path)).toBe(portable));

test.each([
  [`${home}/shop and ${home}`, '~/shop and ~'],
  [`It is in ${home}.`, 'It is in ~.'],
  [`cc -I${home}/include -L${home}/lib`, 'cc -I~/include -L~/lib'],
  [`{"log":"done\\n${home}/shop"}`, '{"log":"done\\n~/shop"}'],
  [`PATH=/bin:${home}/bin`, 'PATH=/bin:~/bin'],
  [`/mnt${home} ${home}.old ${home}-2`, `/mnt${home} ${home}.old ${home}-2`],
])('the home folder is shortened in %j', (text, short) => expect(shortenHomePaths(text)).toBe(short));

test.each(['', '.', '..', 'a/b', '..\\a', 'a\0', undefined])('%j is not the name of a folder entry', (name) =>
  expect(isEntryName(name)).toBe(false),
);
