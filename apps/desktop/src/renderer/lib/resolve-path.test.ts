/*
 * Covers dot segments, climbing that stops at the root, Windows separators, and paths that come
 * back unchanged because they are rooted or no folder is given.
 */
import { expect, test } from 'vitest';
import { resolvePath } from './resolve-path.ts';

test.each([
  ['./a.ts', '/home/ann/app/', '/home/ann/app/a.ts'],
  ['../報告/b.md', '/home/ann/app', '/home/ann/報告/b.md'],
  ['../../../x', '/home', '/x'],
  ['a.ts', '/', '/a.ts'],
  ['~draft.md', '/home', '/home/~draft.md'],
  ['src/a.ts', 'C:\\app', 'C:\\app\\src\\a.ts'],
  ['/tmp/a.ts', '/home', '/tmp/a.ts'],
  ['~/a.ts', '/home', '~/a.ts'],
  ['D:\\a.ts', 'C:\\app', 'D:\\a.ts'],
  ['a.ts', undefined, 'a.ts'],
])('%s from %s', (path, folder, resolved) => expect(resolvePath(path, folder)).toBe(resolved));
