import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { atomicWriteFile, atomicWriteFileSync, readJsonFileSync, writeJsonFileSync } from './files.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(homedir(), 'files-'));
  file = join(folder, 'config.json');
});

describe.each([
  ['at once', atomicWriteFileSync],
  ['without holding up the event loop', atomicWriteFile],
])('writing %s', (_, write) => {
  test('keeps the mode of the old file, and gives a new one the mode asked for', async () => {
    await write(file, 'secret', { mode: 0o600 });
    expect(statSync(file).mode & 0o777).toBe(0o600);
    chmodSync(file, 0o664);
    await write(file, 'text', { mode: 0o600 });
    expect(statSync(file).mode & 0o777).toBe(0o664);
  });

  test('writes the file that a link points to, and keeps the link', async () => {
    const elsewhere = join(folder, 'elsewhere');
    mkdirSync(elsewhere);
    symlinkSync('elsewhere/real.json', file);
    for (const text of ['first', 'second']) {
      await write(file, text);
      expect(readFileSync(join(elsewhere, 'real.json'), 'utf8')).toBe(text);
    }
    expect(readlinkSync(file)).toBe('elsewhere/real.json');
  });

  test('follows a relative link inside a linked folder', async () => {
    mkdirSync(join(folder, 'real/configs'), { recursive: true });
    symlinkSync('real/configs', join(folder, 'configs'));
    symlinkSync('../shared.json', join(folder, 'configs/config.json'));
    await write(join(folder, 'configs/config.json'), 'text');
    expect(readFileSync(join(folder, 'real/shared.json'), 'utf8')).toBe('text');
  });

  test('a failed write leaves the old content and no temporary file', async () => {
    mkdirSync(join(file, 'in the way'), { recursive: true });
    await expect(async () => write(file, 'text')).rejects.toThrow(/EISDIR|ENOTEMPTY|EEXIST/);
    expect(readdirSync(folder)).toEqual(['config.json']);
    await expect(async () => write(join(folder, 'missing/config.json'), 'text')).rejects.toThrow('ENOENT');
  });
});

test('a damaged file is kept beside the new one', () => {
  writeFileSync(file, '{"workspaces": [');
  writeJsonFileSync(file, { workspaces: [] });
  writeJsonFileSync(file, { workspaces: ['second'] });
  expect(readJsonFileSync(file)).toEqual({ workspaces: ['second'] });
  const kept = readdirSync(folder).filter((name) => /^config\.json\.broken-\d+$/.test(name));
  expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(['{"workspaces": [']);
});

test('a damaged file stays in place if the new one cannot be written', () => {
  writeFileSync(file, '{"workspaces": [');
  mkdirSync(join(folder, 'new'));
  expect(() => writeJsonFileSync(file, {}, { temporaryName: 'new' })).toThrow('new');
  expect(readdirSync(folder).toSorted()).toEqual(['config.json', 'new']);
});

test('JSON is read with a byte-order mark and written without', () => {
  writeFileSync(file, '\uFEFF{"a":1}');
  expect(readJsonFileSync(file)).toEqual({ a: 1 });
  const other = join(folder, 'new/b.json');
  writeJsonFileSync(other, { b: { c: 'あ' } });
  expect(readFileSync(other, 'utf8')).toBe('{\n  "b": {\n    "c": "あ"\n  }\n}');
});

test('no folder is created in place of a missing drive', () => {
  expect(() => writeJsonFileSync(join(folder, 'drive/workspace/config.json'), {})).toThrow('ENOENT');
  expect(readdirSync(folder)).toEqual([]);
});
