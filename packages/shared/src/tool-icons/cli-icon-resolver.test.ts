/*
 * Checks the way from a command line to an icon: finding the programs in the line, choosing the
 * first one with a usable icon, and encoding the file. The last two tests share one temporary
 * folder.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { encodeIconToDataUrl, extractCommandNames, resolveToolIcon } from './index.ts';

// An escaped quote does not end a quotation, so the pipe in the second row stays part of echo's
// argument. For a shell with -c, the quoted script is searched instead.
test.each([
  ['git add . && docker build . | tee log; ls', ['git', 'docker', 'tee', 'ls']],
  [`echo 'a && b' "c \\" | d"`, ['echo']],
  ['LANG=C A="b c" make all', ['make']],
  ['sudo -n /usr/local/bin/terraform plan', ['terraform']],
  ['timeout -v 30 make', ['make']],
  ['nice -n 10 make', ['10']],
  [`bash -lc 'make "install"'`, ['make']],
  ['bash -c "echo \\"a b\\""', ['echo']],
  ['bash build.sh', ['bash']],
  ["# what's new\ngit log", ['git']],
  ['npm start & ', ['npm']],
  ["echo 'open", ['echo']],
  ['A=1', []],
  [' ; ', []],
])('%j runs %j', (line, names) => expect(extractCommandNames(line)).toEqual(names));

const folder = mkdtempSync(join(tmpdir(), 'tool-icons-'));

test('the first tool of a command line that has an icon is shown', () => {
  const tool = (id: string, icon: unknown, ...commands: string[]) => ({ id, displayName: id, icon, commands });
  expect(resolveToolIcon('git status', folder)).toBeUndefined();
  // The first two entries are dropped as invalid. For npm only the first match, "lost", is tried;
  // its file is missing, so the search goes on with git.
  const tools = [
    tool('faulty', 5, 'git'),
    tool('outside', '../secret.svg', 'git'),
    tool('lost', 'lost.svg', 'npm'),
    tool('git', 'git.svg', 'git'),
    tool('later', 'git.svg', 'git', 'npm'),
  ];
  writeFileSync(join(folder, 'tool-icons.json'), JSON.stringify({ tools }));
  writeFileSync(join(folder, 'git.svg'), '<svg/>');
  expect(resolveToolIcon('npm install && git status', folder)).toEqual({
    id: 'git',
    displayName: 'git',
    iconDataUrl: 'data:image/svg+xml;base64,PHN2Zy8+',
  });
});

// The limit itself is allowed, and the extension may be in capitals. Zero bytes become the letter
// A in Base64.
test.each([
  ['largest.PNG', 50 * 1024, true],
  ['larger.png', 50 * 1024 + 1, false],
  ['other.bmp', 1, false],
])('the icon %s of %i bytes', (name, size, isEncoded) => {
  const file = join(folder, name);
  writeFileSync(file, Buffer.alloc(size));
  expect(encodeIconToDataUrl(file)?.startsWith('data:image/png;base64,AAA') ?? false).toBe(isEncoded);
});
