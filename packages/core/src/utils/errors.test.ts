/*
 * Checks that error texts become Japanese sentences. The first table provokes real failures of the
 * file system and the network, so it depends on the messages that Node really produces. The other
 * tests pass fixed texts to `explainReason`, including some that must come back unchanged.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { explainFailure, explainReason } from './errors.ts';

/**
 * The folder must not exist, so that reading and `mkdir` both fail with ENOENT. The colon and the
 * space in the name must survive in the path shown.
 */
const missing = join(tmpdir(), 'no-such-folder', '議事録: 案.md');

test.each<[string, () => unknown, string]>([
  [
    'a missing file',
    () => readFileSync(missing),
    `見つかりません。移動または削除されていないか確認してください。（${missing}）`,
  ],
  ['a folder without its parent', () => mkdirSync(missing), 'この場所にはフォルダを作れません'],
  [
    'a name that is too long',
    () => mkdirSync(join(tmpdir(), 'あ'.repeat(100))),
    '名前が長すぎます。短い名前にしてください。',
  ],
  ['a refused connection', () => refusedConnection(), '接続先が応答しません'],
  ['an address without a server', () => fetch('http://nowhere.invalid'), '接続できません'],
  ['a time limit', () => passedTimeLimit(), '時間内に応答が'],
])('%s is explained in a sentence', async (_, fail, sentence) => {
  // Calling `fail` inside `then` turns a synchronous throw into a rejection. If nothing fails, the
  // result is no error, and the sentence is not found.
  const error = await Promise.resolve()
    .then(fail)
    .catch((reason: unknown) => reason);
  expect(explainFailure(error)).toContain(sentence);
  expect(explainReason(`Failed to do it: ${(error as Error).message}`)).toContain(sentence);
});

test('a refused file is explained in Japanese', () =>
  expect(explainReason('Failed to read file: Access denied: file path is outside allowed directories')).toMatch(
    /^ホームフォルダの外にあるファイルです。/,
  ));

// ".tmp" goes together with 12 hexadecimal digits, or alone after another extension. "notes.tmp"
// has neither, so it keeps its ending.
test.each([
  ['config.json.0123456789ab.tmp', 'config.json'],
  ['session.jsonl.tmp', 'session.jsonl'],
  ['notes.tmp', 'notes.tmp'],
])('an error about a temporary file names the real file: %s', (written, name) => {
  const text = explainReason(`EROFS: read-only file system, open '/etc/${written}'`);
  expect(text).toBe(`読み取り専用の場所です。別の場所を選んでください。（/etc/${name}）`);
});

test('our own sentences lose the English prefix, because a heading says the same', () => {
  expect(explainReason('Failed to read file: ファイルではありません。')).toBe('ファイルではありません。');
  expect(explainReason('Failed to load workspace config: 仕事')).toBe('Failed to load workspace config: 仕事');
});

// In the second text, more than two words stand before ENOTFOUND, so the code does not count.
test.each([
  'ソースが見つかりません',
  'Server unreachable - check the URL. (getaddrinfo ENOTFOUND example.com)',
  'ERROR 5',
])('other texts stay as they are: %s', (text) => expect(explainReason(text)).toBe(text));

function passedTimeLimit(): Promise<never> {
  const signal = AbortSignal.timeout(0);
  return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
}

/**
 * Normally nothing listens on port 1. If something did, the promise would never settle.
 */
function refusedConnection(): Promise<never> {
  return new Promise((_, reject) => connect(1, '127.0.0.1').on('error', reject));
}
