/*
 * Checks how files are classified and read, which images pass the limits, and how paths are
 * shortened. The reading tests use real files in the home folder; the others only pass values.
 * Each reading test writes the files it needs, so none depends on another.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import {
  formatPathsToRelative,
  formatToolInputPaths,
  getFileType,
  getMimeType,
  MAX_FILE_SIZE,
  readFileAttachment,
  validateImageForClaudeAPI,
} from './index.ts';

test.each([
  ['photo.JPG', 'image', 'image/jpeg'],
  ['a.pdf', 'pdf', 'application/pdf'],
  ['a.xlsx', 'office', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['settings.env', 'text', 'text/plain'],
  ['.env', 'text', 'application/octet-stream'],
  ['notes', 'text', 'application/octet-stream'],
])('%s is of type %s, %s', (name, type, mimeType) =>
  expect([getFileType(name), getMimeType(name)]).toEqual([type, mimeType]),
);

describe('reading a file to attach', () => {
  // Returns a path with ~, so reading it also checks that ~ is resolved.
  const file = (name: string, content: string) => {
    writeFileSync(join(homedir(), name), content);
    return `~/${name}`;
  };

  test('keeps text as text and the rest as base64', () => {
    // The size counts bytes: five characters of three bytes each.
    expect(readFileAttachment(file('a.txt', 'こんにちは'))).toMatchObject({
      name: 'a.txt',
      text: 'こんにちは',
      size: 15,
    });
    expect(readFileAttachment(file('a.png', 'png'))).toMatchObject({ type: 'image', base64: 'cG5n' });
  });

  test.each(['~/missing', '~/', '~/a.txt/b', `~/${'a'.repeat(300)}`, '~/a\0'])('finds no file at %j', (path) => {
    // The file must exist, so that "~/a.txt/b" leads through a file, not a missing folder.
    file('a.txt', '');
    expect(readFileAttachment(path)).toBeNull();
  });

  test('cuts a long text between two characters, and adds a note', () => {
    // The text has 153,600 bytes. 100KB is 102,400 bytes, which holds 34,133 whole characters
    // (102,399 bytes); the next one would be split.
    const attachment = readFileAttachment(file('long.txt', 'あ'.repeat(51_200)));
    expect(attachment?.text).toBe(`${'あ'.repeat(34_133)}\n\n[File truncated - showing first 100KB of 150KB]`);
  });

  test('refuses a file that is too large', () => {
    const path = file('large.zip', '');
    // Extends the empty file to one byte over the limit without writing 20MB of content.
    truncateSync(join(homedir(), 'large.zip'), MAX_FILE_SIZE + 1);
    expect(() => readFileAttachment(path)).toThrow('File too large: large.zip (20MB > 20MB limit)');
  });
});

// The third case scales by 1568 / 3136, so the height of 1000 becomes 500.
test.each([
  [5_242_881, 10, 10, { valid: false, errorCode: 'size_exceeded' }],
  [1_048_576, 9000, 100, { valid: false, errorCode: 'dimension_exceeded' }],
  [1_048_576, 3136, 1000, { valid: true, needsResize: true, suggestedSize: { width: 1568, height: 500 } }],
  [1_048_576, 1568, 1000, { valid: true }],
])('an image of %i bytes, %i×%i', (size, width, height, check) =>
  expect(validateImageForClaudeAPI(size, width, height)).toMatchObject(check),
);

test('only paths inside the working folder are shortened', () => {
  const base = '/home/a/project';
  // None of these may change: a path inside a command, a sibling folder with the same prefix, the
  // working folder itself.
  const kept = { command: `rm -rf ${base}/build`, target: `${base}2/y`, source: base, count: 1, folder: 'src' };
  expect(formatToolInputPaths({ ...kept, path: `${base}/my file` }, base)).toEqual({ ...kept, path: './my file' });
  expect(formatToolInputPaths({ changes: [{ path: `${base}/a`, diff: base }, base] }, base)).toEqual({
    changes: [{ path: './a', diff: base }, base],
  });
  const result = (path: string) => `Found "${path}a.ts", in ${base}, ${base}2/y and /mnt${base}/z`;
  expect(formatPathsToRelative(result(`${base}/`), base)).toBe(result('./'));
});
