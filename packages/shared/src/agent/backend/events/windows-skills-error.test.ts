/*
 * Checks when a runtime message about a missing skills folder becomes an error of its own, and
 * which folder that error names.
 */
import { expect, test } from 'vitest';
import { buildWindowsSkillsDirError } from './index.ts';

test("the error names the missing folder on Windows, also when the runtime's message does not", () => {
  const message = (text: string) => buildWindowsSkillsDirError(text)?.message;
  expect(message("ENOENT: no such file or directory, scandir 'D:\\Data\\skills'")).toContain(': D:\\Data\\skills —');
  // Without a path in the message, the error names a default folder.
  expect(message('ENOENT: skills')).toContain(': C:\\ProgramData\\ClaudeCode\\.claude\\skills —');
  expect(message("ENOENT: no such file or directory, scandir '/home/ann/skills'")).toBeUndefined();
  expect(message('ENOENT: notes.txt')).toBeUndefined();
});
