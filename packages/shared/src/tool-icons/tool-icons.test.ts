/*
 * Checks how the built-in icons are installed and how the list of tool icons is validated. The
 * tests work in the real location that getToolIconsDir returns, which is emptied before each of
 * them, so none depends on files left by another.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { setBundledAssetsRoot } from '../directories/index.ts';
import { ensureToolIcons, getToolIconsDir, validateToolIcons, validateToolIconsContent } from './index.ts';

const folder = getToolIconsDir();
const table = join(folder, 'tool-icons.json');
const git = { id: 'git', displayName: 'Git', icon: 'git.ico', commands: ['git'] };

beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
});

test("missing icon files are added, and the user's own stay", () => {
  const application = mkdtempSync(join(tmpdir(), 'application-'));
  const bundled = join(application, 'resources/tool-icons');
  mkdirSync(bundled, { recursive: true });
  // These bytes are not valid UTF-8, so copying the image as text would change it.
  const image = Buffer.from([0x89, 0x50, 0xff, 0x00]);
  writeFileSync(join(bundled, 'git.ico'), image);
  writeFileSync(join(bundled, 'tool-icons.json'), 'built-in');
  writeFileSync(table, 'edited');
  setBundledAssetsRoot(application);
  ensureToolIcons();
  expect(readFileSync(join(folder, 'git.ico'))).toEqual(image);
  expect(readFileSync(table, 'utf8')).toBe('edited');
  // Once the user's list is gone, the next call installs the built-in one.
  rmSync(table);
  ensureToolIcons();
  expect(readFileSync(table, 'utf8')).toBe('built-in');
  rmSync(application, { recursive: true });
});

test('conflicts between the tools of the list are reported', () => {
  // The second tool repeats both ID and command, and its icon has no extension. The third names
  // its own command twice, which counts as a conflict as well, while its extension in capitals is
  // accepted.
  const tools = [git, { ...git, icon: 'git' }, { ...git, id: 'hub', icon: 'hub.JPEG', commands: ['hub', 'hub'] }];
  const { errors, warnings } = validateToolIconsContent(JSON.stringify({ version: 1, tools }));
  expect(errors.map(({ message }) => message)).toEqual(["Duplicate tool ID 'git'"]);
  expect(warnings.map(({ path, message }) => [path, message])).toEqual([
    ['tools[id=git].commands', "Command 'git' is also mapped by tool 'git'"],
    ['tools[id=hub].commands', "Command 'hub' is also mapped by tool 'hub'"],
    ['tools[id=git].icon', "Icon 'git' has unrecognized extension ''"],
  ]);
});

test('missing icon files are reported, even if the list has errors', () => {
  expect(validateToolIcons()).toMatchObject({ valid: true, warnings: [{ path: '' }] });
  writeFileSync(join(folder, 'git.ico'), '');
  // This file exists, but outside the icon folder. The warning expected below thus shows that the
  // path itself is refused.
  writeFileSync(join(folder, '../secret.png'), '');
  const tools = [git, { ...git, id: '', icon: 'gone.png' }, { ...git, id: 'up', icon: '../secret.png' }, null];
  writeFileSync(table, JSON.stringify({ version: 0, tools }));
  // The empty ID breaks two rules and gives two messages. All three tools share the command git,
  // yet no warning about it is expected, because the list already fails the schema.
  const { errors, warnings } = validateToolIcons();
  expect(errors.map(({ message }) => message)).toEqual([
    'Version must be a positive integer',
    'Tool ID is required',
    'ID must be lowercase alphanumeric with hyphens (e.g., "my-tool")',
    expect.stringContaining('null'),
  ]);
  expect(warnings.map(({ file }) => file)).toEqual(['tool-icons/gone.png', 'tool-icons/../secret.png']);
});
