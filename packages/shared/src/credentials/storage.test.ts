/*
 * Exercises the encrypted credential store against a real file in the instance folder. Most tests
 * go through the backend's public methods and then inspect the bytes, the mode or the folder.
 * Where a state cannot be produced that way, they damage the file or seal one directly with a
 * derived key. All tests share one path, so the folder is emptied before each of them, and they
 * cannot run side by side.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CredentialId } from '@zorva-agent/core';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { ensureInstanceDir } from '../directories/index.ts';
import { whileLocked } from '../utils/index.ts';
import { deriveKey, passwordsOf } from './machine-keys.ts';
import { newSalt, saltOf, seal, unseal } from './sealed-file.ts';
import { SecureStorageBackend } from './storage.ts';

const folder = ensureInstanceDir();
const file = join(folder, 'credentials.enc');
const keyOf = (connectionSlug: string): CredentialId => ({ type: 'llm_api_key', connectionSlug });

/**
 * Each call builds a new backend with no cached keys or passwords and its own queue, so whatever
 * it returns was read from the file.
 */
const onMachine = (id: string | null) => new SecureStorageBackend(async () => id);
const here = () => onMachine('this-machine');

beforeEach(() => {
  // The option `recursive` is needed because one test puts a directory where the credential file
  // belongs.
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true });
});

test('a credential comes back as it was, from a file that only its owner can open', async () => {
  const credential = { value: 'top-secret', refreshToken: 'again', expiresAt: 1_900_000_000_000 };
  // JSON drops a property that is undefined, and `toStrictEqual` would notice if `idToken` came
  // back.
  await here().set(keyOf('work'), { ...credential, idToken: undefined });

  expect(await here().get(keyOf('work'))).toStrictEqual(credential);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const bytes = readFileSync(file);
  expect(bytes.subarray(0, 12).toString('latin1')).toBe('ZORVA01\0\0\0\0\0');
  expect(bytes.includes('top-secret')).toBe(false);

  chmodSync(file, 0o644); // A backup may restore the file with such a mode.
  await here().get(keyOf('work'));
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('each write keeps the salt and uses a new IV', async () => {
  const storage = here();
  await storage.set(keyOf('work'), { value: 'a' });
  const before = readFileSync(file);
  // The kept salt means that the key stays the same too, and AES-GCM must not use an IV twice with
  // one key.
  await storage.set(keyOf('work'), { value: 'a' });
  const after = readFileSync(file);
  expect(after.subarray(0, 64)).toEqual(before.subarray(0, 64));
  expect(after.subarray(64, 76)).not.toEqual(before.subarray(64, 76));
});

test('simultaneous operations run in the order of their calls, and nothing is lost', async () => {
  const storage = here();
  // Nothing is awaited between the calls, so only the backend's queue puts them in order.
  const changes = [
    storage.set(keyOf('a'), { value: '1' }),
    storage.set(keyOf('b'), { value: '2' }),
    storage.delete(keyOf('a')),
    storage.set(keyOf('c'), { value: '3' }),
    storage.set(keyOf('b'), { value: '4' }),
  ];
  expect(await storage.get(keyOf('b'))).toEqual({ value: '4' });
  // Index 2 is the deletion of `a`. It is true only if the first `set` had already run.
  expect((await Promise.all(changes))[2]).toBe(true);
  // Storing `b` again keeps its place among the object's keys, so it still comes before `c`, which
  // was stored earlier than the second `b`.
  expect(await storage.list()).toEqual([keyOf('b'), keyOf('c')]);

  void storage.clearAll();
  void storage.set(keyOf('d'), { value: '5' });
  expect(await storage.list()).toEqual([keyOf('d')]);
});

test('two instances that write at the same time keep what the other stored', async () => {
  // Each instance has its own queue, so here only the lock file keeps a read and its write
  // together.
  const instances = [here(), here()];
  const names = Array.from({ length: 20 }, (_, number) => `connection-${number}`);
  await Promise.all(names.map((name, number) => instances[number % 2]?.set(keyOf(name), { value: name })));
  expect(new Set(await here().list())).toEqual(new Set(names.map(keyOf)));

  // `connection-1` was stored by the other instance, as 1 % 2 is 1. That instance then misses it
  // because it reads the file again for every operation.
  await instances[0]?.delete(keyOf('connection-1'));
  expect(await instances[1]?.get(keyOf('connection-1'))).toBeNull();
});

test('if two instances use the same refresh token, only one replaces the credential', async () => {
  await here().set(keyOf('work'), { value: 'a', refreshToken: 'old' });
  // The token is compared under the lock. If `b` wins, the second call finds the token `b` instead
  // of `old` and returns false.
  const results = await Promise.all(
    ['b', 'c'].map((value) => here().replace(keyOf('work'), 'old', { value, refreshToken: value })),
  );
  expect(results.filter(Boolean)).toHaveLength(1);
  const winner = results[0] ? 'b' : 'c';
  expect(await here().get(keyOf('work'))).toEqual({ value: winner, refreshToken: winner });
  await here().delete(keyOf('work'));
  // The winner's token is right, but a deleted credential has none to match, so a late refresh
  // does not bring it back.
  expect(await here().replace(keyOf('work'), winner, { value: 'd' })).toBe(false);
  expect(await here().get(keyOf('work'))).toBeNull();
});

test('the lock of a process that died is removed', async () => {
  vi.useFakeTimers();
  try {
    const lock = join(folder, 'credentials.enc.lock');
    writeFileSync(lock, '');
    const result = whileLocked(lock, async () => 'done');
    // The fake clock moves only here, so the result must not be awaited before this line.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await result).toBe('done');
  } finally {
    vi.useRealTimers();
  }
});

describe('a file that cannot be used', () => {
  const change = (position: number) => {
    const bytes = readFileSync(file);
    // Flipping the lowest bit guarantees a different byte and keeps the length.
    bytes.writeUInt8(bytes.readUInt8(position) ^ 1, position);
    writeFileSync(file, bytes);
  };

  // 91 bytes are one short of the smallest complete file. Positions 7, 12, 64, 91 and 92 lie in
  // the magic, salt, IV, tag and ciphertext. A changed salt yields another key, so decryption
  // fails as it does for the last three. The backend does not read the fields at 8 and 63, so that
  // file still opens.
  test.each([
    ['only a part of one', () => writeFileSync(file, readFileSync(file).subarray(0, 91)), 'corrupted'],
    ['another magic', () => change(7), 'corrupted'],
    ['another salt', () => change(12), 'undecryptable'],
    ['another IV', () => change(64), 'undecryptable'],
    ['another tag', () => change(91), 'undecryptable'],
    ['another ciphertext', () => change(92), 'undecryptable'],
    ['other flags', () => change(8), undefined],
    ['other reserved bytes', () => change(63), undefined],
  ])('%s', async (_, damage, state) => {
    await here().set(keyOf('work'), { value: 'a' });
    damage();
    expect((await here().findProblem())?.state).toBe(state);
    expect(await here().get(keyOf('work'))).toEqual(state ? null : { value: 'a' });
  });

  test('content that is not JSON is reported without quoting it', async () => {
    const salt = newSalt();
    const key = await deriveKey(passwordsOf('this-machine').current, salt);
    writeFileSync(file, seal('top-secret', key, salt));
    const problem = await here().findProblem();
    expect(problem?.state).toBe('corrupted');
    expect(problem?.reason).not.toContain('top');
  });

  test('one from another machine stays until something is stored, and is then kept as a copy', async () => {
    await onMachine('another-machine').set(keyOf('work'), { value: 'a' });
    const foreign = readFileSync(file);
    const storage = here();
    // An unusable file counts as an empty store during a change. The deletion finds nothing in it,
    // so `change` returns before it copies or writes anything.
    expect(await storage.delete(keyOf('work'))).toBe(false);
    expect((await storage.findProblem())?.state).toBe('undecryptable');
    expect(readFileSync(file)).toEqual(foreign);

    await storage.set(keyOf('new'), { value: 'b' });
    expect(await storage.list()).toEqual([keyOf('new')]);
    const [kept = ''] = readdirSync(folder).filter((name) => name.startsWith('credentials.enc.unreadable-'));
    expect(readFileSync(join(folder, kept))).toEqual(foreign);
    expect(storage.replacedFile?.state).toBe('undecryptable');
  });

  test('one that cannot be replaced, because the disk is full, stays', async ({ skip }) => {
    // Mounting needs privileges that many environments lack, and the test is skipped there.
    if (spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', folder]).status !== 0) skip();
    try {
      writeFileSync(file, 'damaged');
      // 2 ** 17 bytes are 128 KiB, twice the size of the mounted file system, so this uses up the
      // space that is left.
      expect(() => writeFileSync(join(folder, 'filling'), Buffer.alloc(2 ** 17))).toThrow('ENOSPC');
      await expect(here().set(keyOf('work'), { value: 'a' })).rejects.toThrow('ENOSPC');
      expect(readFileSync(file, 'utf8')).toBe('damaged');
    } finally {
      spawnSync('umount', [folder]);
    }
  });

  test('one that cannot be read now makes every change fail, and reading returns nothing', async () => {
    // Reading a directory fails with an error other than ENOENT, so the state is `unreadable` and
    // not `missing`.
    mkdirSync(file);
    const storage = here();
    expect(await storage.get(keyOf('work'))).toBeNull();
    expect((await storage.findProblem())?.state).toBe('unreadable');
    await expect(storage.set(keyOf('work'), { value: 'a' })).rejects.toThrow('認証情報ファイルを読み取れません');
    await expect(storage.deleteAll({ workspaceId: 'work' })).rejects.toThrow('認証情報ファイルを読み取れません');
    rmSync(file, { recursive: true });
    await storage.set(keyOf('work'), { value: 'a' });
    expect(await storage.get(keyOf('work'))).toEqual({ value: 'a' });
  });
});

describe('a file with an older key of this machine', () => {
  const store = {
    version: 1,
    credentials: { 'llm_api_key::work': { value: 'a' } },
    metadata: { createdAt: 1, updatedAt: 1 },
  };
  const [fallback, legacy] = passwordsOf('this-machine').older;

  async function sealWith(password: Buffer = Buffer.alloc(0)): Promise<Buffer> {
    const salt = newSalt();
    writeFileSync(file, seal(JSON.stringify(store), await deriveKey(password, salt), salt));
    return readFileSync(file);
  }

  test.each([
    ['from when the machine had no readable identifier', fallback],
    ['from an earlier version', legacy],
  ])('%s opens, and gets the current key', async (_, password) => {
    const before = await sealWith(password);
    // This one call returns the credential and also seals the file again, through a change that
    // edits nothing.
    expect(await here().get(keyOf('work'))).toEqual({ value: 'a' });
    const after = readFileSync(file);
    expect(saltOf(after)).toEqual(saltOf(before));
    const currentKey = await deriveKey(passwordsOf('this-machine').current, after.subarray(12, 44));
    // Only the credentials are compared, because sealing again also updates `updatedAt`.
    expect(unseal(after, currentKey)).toContain(JSON.stringify(store.credentials));
  });

  test('keeps it while the identifier cannot be read', async () => {
    const before = await sealWith(legacy);
    expect(await onMachine(null).get(keyOf('work'))).toEqual({ value: 'a' });
    expect(readFileSync(file)).toEqual(before);
  });
});

test('one failed look-up of the machine is repeated later, and loses no credential', async () => {
  await here().set(keyOf('work'), { value: 'a' });
  // Each operation looks the machine up once until an identifier is found: the first `get` and the
  // `set` receive null, the second `get` the identifier.
  const answers = [null, null, 'this-machine'];
  const storage = new SecureStorageBackend(async () => answers.shift() ?? null);
  expect(await storage.get(keyOf('work'))).toBeNull();
  await expect(storage.set(keyOf('new'), { value: 'b' })).rejects.toThrow('認証情報ファイルを読み取れません');
  expect(await storage.get(keyOf('work'))).toEqual({ value: 'a' });
  // The list of answers is now empty, so this succeeds only because the passwords were remembered.
  expect(await storage.get(keyOf('work'))).toEqual({ value: 'a' });
});
