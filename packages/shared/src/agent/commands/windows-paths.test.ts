import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { withSlashes } from './windows-paths.ts';

const read = (command: string) =>
  spawnSync('bash', ['-c', command], { encoding: 'utf8' }).stdout.split('\n').slice(0, -1);

test.each([
  [String.raw`E:\ d:\x\ C:\Users\me\notes.txt`, ['E:/', 'd:/x/', 'C:/Users/me/notes.txt']],
  [String.raw`"C:\Users\my files\" x`, ['C:/Users/my files/', 'x']],
  [String.raw`"C:\Users\my files" 'C:\a\'`, [String.raw`C:\Users\my files`, 'C:\\a\\']],
  [String.raw`"say \"C:\a\" " "\\d" a\ b C:\\a`, [String.raw`say "C:\a" `, String.raw`\d`, 'a b', String.raw`C:\a`]],
])('bash reads %s from %j', (words, expected) => {
  expect(read(withSlashes(`printf '%s\\n' ${words}`))).toEqual(expected);
});

test('the text of a here-document is unchanged', () => {
  const command = "cat > a.txt <<'E'\nC:\\Users\\me\nE";
  expect(withSlashes(command)).toBe(command);
});
