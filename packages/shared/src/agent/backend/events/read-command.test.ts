/*
 * Checks which shell commands count as printing one file, and which lines of it they show. The
 * parser returns null for everything else.
 */
import { expect, test } from 'vitest';
import { parseReadCommand } from './index.ts';

test.each([
  ['cat notes.txt', { filePath: 'notes.txt' }],
  ['cat "my notes.txt" 2>/dev/null', { filePath: 'my notes.txt' }],
  ["sed -n '5,10p' notes.txt", { filePath: 'notes.txt', startLine: 5, endLine: 10 }],
  ['sed -n 7p notes.txt', { filePath: 'notes.txt', startLine: 7, endLine: 7 }],
  ['head -20 notes.txt', { filePath: 'notes.txt', startLine: 1, endLine: 20 }],
  ['tail -n 20 notes.txt', { filePath: 'notes.txt' }],
  [`bash -lc "sed -n '5,10p' notes.txt"`, { filePath: 'notes.txt', startLine: 5, endLine: 10 }],
])('%s reads one file', (command, read) => {
  // The original command stays the outer one, also when the file was found inside `bash -lc`.
  expect(parseReadCommand(command)).toEqual({ ...read, originalCommand: command });
});

// A pattern or a substitution is refused because only the shell can expand it, and `head` without
// a count because the last line would be unknown.
test.each([
  'cat a.txt b.txt',
  'cat *.txt',
  'cat a.txt | grep x',
  'cat a.txt; rm b.txt',
  'cat a.txt > b.txt',
  'cat $(rm b.txt)',
  'cat -n notes.txt',
  'sed -n 5,10p',
  'sed -n 5,10p notes.txt -i',
  'sed -i 5,10p notes.txt',
  'head notes.txt',
  'head -n -5 notes.txt',
  'tail -f notes.txt',
  'bash build.sh -c "cat notes.txt"',
  'cat "notes.txt',
  '',
])('%s does not read one file, or does more than that', (command) => {
  expect(parseReadCommand(command)).toBeNull();
});
