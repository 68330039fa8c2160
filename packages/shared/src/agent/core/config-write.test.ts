/*
 * Checks which writes to configuration files are refused. `validateConfigWrite` returns null for a
 * call that may run and otherwise the text of the refusal, so the tests compare with null. They
 * cover the text that an edit would produce, and the paths that lead to a configuration file.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { CONFIG_DIR } from '../../directories/index.ts';
import { validateConfigWrite } from './config-write.ts';

const folder = mkdtempSync(join(homedir(), 'config-write-'));
const workspace = join(folder, 'workspace');
const rules = join(workspace, 'permissions.json');

beforeEach(() => {
  mkdirSync(join(workspace, 'skills'), { recursive: true });
  // The table of edits depends on this text: "A" occurs twice, and the lines end with `\r\n`.
  writeFileSync(rules, '{\r\n  "blockedTools": ["A", "A"],\r\n  "version": "1"\r\n}');
  // Vitest runs the returned function after each test. It removes the whole folder, with all links
  // in it, and the next test creates it again.
  return () => rmSync(folder, { recursive: true });
});

const judge = (name: string, input: Record<string, unknown>, root = workspace) =>
  validateConfigWrite({ name, input }, root, join(workspace, 'skills'));

test('the refusal names the file, the fault and a solution', () => {
  expect(judge('Write', { file_path: rules, content: '{ "blockedTools": 1 }' })).toMatch(
    /^Cannot write invalid config to permissions\.json\.\n\n[^]*`blockedTools`[^]*\n\nFix the errors above and try again\.$/,
  );
});

const edit = (old_string: string, new_string: string, replace_all = false) => ({ old_string, new_string, replace_all });

// The last value tells whether the call may run. With `$'` taken as a pattern, the rest of the
// file would be inserted. The edit over two lines removes a needed comma, so it is refused only if
// its `\n` matches the file's `\r\n`. Removing the first `"A", ` leaves `["A"]`, but removing
// every `"A"` leaves `[, ]`. The two valid edits pass through the damaged `1"` before they reach
// `"2"`, so only the final text counts.
test.each<[string, string, Record<string, unknown>, boolean]>([
  ['a valid text', 'Write', { content: '{}' }, true],
  ['an empty text', 'Write', { content: '' }, false],
  ['an edit that keeps it valid', 'Edit', edit('"A"', '"B"'), true],
  ['a text that looks like a reference to the old one', 'Edit', edit('"A"', `"$'"`), true],
  ['an edit over two lines', 'Edit', edit('],\n  "version"', ']\n  "version"'), false],
  ['an edit of the first place only', 'Edit', edit('"A", ', ''), true],
  ['an edit of every place', 'Edit', edit('"A"', '', true), false],
  ['an edit that finds nothing', 'Edit', edit('"C"', '{'), true],
  ['edits that are valid together', 'MultiEdit', { edits: [edit('"1"', '1"'), edit('1"', '"2"')] }, true],
  ['edits of which one does damage', 'MultiEdit', { edits: [edit('"1"', '"2"'), edit('{', '')] }, false],
  ['a cell of a notebook', 'NotebookEdit', { new_source: '{}' }, false],
  ['fields that no tool has', 'Edit', { old: '"A"', new: '"B"' }, false],
  ['a reading tool', 'Read', {}, true],
])('%s', (_, tool, input, isAllowed) => {
  expect(judge(tool, { ...input, file_path: rules }) === null).toBe(isAllowed);
});

test('every form of a path to a configuration file is checked', () => {
  const at = (path: string) => join(folder, path);
  symlinkSync(rules, at('link'));
  symlinkSync(at('workspace/hooks.json'), at('link-to-a-missing-file'));
  // This link can never be resolved, and the check must neither throw nor refuse because of it.
  symlinkSync(at('link-to-itself'), at('link-to-itself'));
  symlinkSync(workspace, at('other-way'));
  mkdirSync(at('linked-skill'));
  symlinkSync(at('linked-skill'), at('workspace/skills/linked'));
  mkdirSync(CONFIG_DIR, { recursive: true });
  symlinkSync(CONFIG_DIR, at('config'));

  // The text `{` is not valid in any of these configuration files, so null means that the path was
  // not recognized as one.
  const isRefused = (path: string, root?: string) => judge('Write', { file_path: path, content: '{' }, root) !== null;
  const ways = [
    rules,
    '../permissions.json',
    `${workspace}/skills/../permissions.json`,
    at('link'),
    at('link-to-a-missing-file'),
    at('other-way/sources/new/config.json'),
    at('workspace/skills/linked/SKILL.md'),
    at('config/tool-icons/tool-icons.json'),
  ];
  // Lists the paths that were let through, so that a failure names them.
  expect(ways.filter((path) => !isRefused(path))).toEqual([]);
  expect(isRefused(rules, at('other-way'))).toBe(true);
  // The harmless `file_path` must not hide the second field, which names the rules.
  expect(judge('Write', { file_path: at('notes.md'), path: rules, content: '{' })).not.toBeNull();
  expect(
    [at('permissions.json'), at('link-to-itself'), at('workspace/notes.json')].filter((p) => isRefused(p)),
  ).toEqual([]);
});

test('an edit can create a file, and an edit of a missing file is left to the tool', () => {
  const file_path = join(workspace, 'hooks.json');
  // With an empty `old_string`, the new text becomes the whole content of the missing file and can
  // be judged. With "a" there is nothing to replace.
  expect(judge('Edit', { file_path, ...edit('', '{') })).not.toBeNull();
  expect(judge('Edit', { file_path, ...edit('', '{ "hooks": {} }') })).toBeNull();
  expect(judge('Edit', { file_path, ...edit('a', '{') })).toBeNull();
});
