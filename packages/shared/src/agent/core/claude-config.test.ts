/*
 * Runs the check of `.claude.json` on files in the home folder and compares what is on the disk
 * afterwards. The module remembers its check between calls, so each test begins with a reset and
 * without the file, its backup and the saved copies.
 */
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { recordLog } from '../../utils/test-log.ts';
import { ensureClaudeConfig, resetClaudeConfigCheck } from './claude-config.ts';

const file = join(homedir(), '.claude.json');
const saved = join(homedir(), '.zorva-agent/claude-config-saved');

beforeEach(() => {
  resetClaudeConfigCheck();
  for (const path of [file, `${file}.backup`, saved]) rmSync(path, { recursive: true, force: true });
});

test.each([
  ['in order', '[1]', '[1]'],
  ['begun with a byte-order mark', '\uFEFF{ "a": 1 }', '{ "a": 1 }'],
])('a file that is %s keeps its content', async (_, before, after) => {
  writeFileSync(file, before);
  writeFileSync(`${file}.backup`, '{}');
  await ensureClaudeConfig();
  expect(readFileSync(file, 'utf8')).toBe(after);
  expect(existsSync(`${file}.backup`)).toBe(true);
  expect(existsSync(saved)).toBe(false);
});

test('a missing file is created once, and only the user can read it', async () => {
  await Promise.all([ensureClaudeConfig(), ensureClaudeConfig()]);
  expect(readFileSync(file, 'utf8')).toBe('{}');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // The finished check is still remembered, so without a reset the deleted file does not come
  // back.
  rmSync(file);
  await ensureClaudeConfig();
  expect(existsSync(file)).toBe(false);
});

test('a file that another process is writing stays unchanged', async () => {
  writeFileSync(file, '');
  // The call runs up to its pause of 200 ms before it returns, because the empty text does not
  // parse. The next line therefore writes during the pause, and the second reading finds valid
  // text.
  const check = ensureClaudeConfig();
  writeFileSync(file, '{ "a": 1 }');
  await check;
  expect(readFileSync(file, 'utf8')).toBe('{ "a": 1 }');
});

test('a damaged file is replaced, and copies of it and its backup are kept', async () => {
  const message = recordLog('error');
  writeFileSync(file, '{ "key": "sk-1');
  writeFileSync(`${file}.backup`, '{ "a": 1 }');
  await ensureClaudeConfig();
  expect(readFileSync(file, 'utf8')).toBe('{}');
  // The folder is named after the time of the copy, so its name has to be read from the disk.
  const [folder = ''] = readdirSync(saved);
  const read = (name: string) => readFileSync(join(saved, folder, name), 'utf8');
  expect([read('.claude.json'), read('.claude.json.backup')]).toEqual(['{ "key": "sk-1', '{ "a": 1 }']);
  expect(message.join()).not.toContain('sk-1');
});
