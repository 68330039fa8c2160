import { cpSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { LoadedSource } from '@zorva-agent/core';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { addWorkspace, ensureConfigDir, saveConfig } from '../config/index.ts';
import { getCredentialManager } from '../credentials/index.ts';
import { loadSource } from '../sources/index.ts';
import { addSource } from '../sources/test-sources.ts';
import { getSourceCredentialManager } from './source-credential-manager.ts';
import { followMovedWorkspace, migrateSourceCredentials } from './source-credential-places.ts';

const manager = getSourceCredentialManager();

beforeAll(() => {
  ensureConfigDir();
});
beforeEach(async () => {
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  await getCredentialManager().clearAll();
});

/** Creates a workspace in a new parent folder. All workspaces have the same folder name. */
function addClient(): string {
  return addWorkspace({ name: 'Work', rootPath: join(mkdtempSync(join(homedir(), 'client-')), 'work') }).rootPath;
}

const addShop = (root: string) => addSource(root, 'shop', { mcp: { url: 'https://shop.example', authType: 'bearer' } });

function shopOf(root: string): LoadedSource {
  const source = loadSource(root, 'shop');
  if (!source) throw new Error('The source is not there');
  return source;
}

const tokenOf = (root: string) => manager.getToken(shopOf(root));

/**
 * Stores a credential in the way of earlier versions: the workspace is identified by its folder's name, and the server
 * is not stored.
 */
const signInLongAgo = (root: string) =>
  getCredentialManager().set(
    { type: 'source_bearer', workspaceId: basename(root), sourceId: 'shop' },
    { value: 'old' },
  );

test('workspaces whose folders have the same name share no sign-in', async () => {
  const [a, b] = [addClient(), addClient()];
  await manager.save(addShop(a), { value: 'token of a' });
  await manager.save(addShop(b), { value: 'token of b' });
  expect([await tokenOf(a), await tokenOf(b)]).toEqual(['token of a', 'token of b']);
  await manager.delete(b, 'shop');
  expect([await tokenOf(a), await tokenOf(b)]).toEqual(['token of a', null]);
});

test('a moved workspace keeps its sign-ins, and a copy gets none', async () => {
  const root = addClient();
  await manager.save(addShop(root), { value: 'token' });
  const [copy, moved] = [`${root}-copy`, `${root}-moved`];
  cpSync(root, copy, { recursive: true });
  addWorkspace({ name: 'Copy', rootPath: copy });
  await followMovedWorkspace(copy);
  expect([await tokenOf(root), await tokenOf(copy)]).toEqual(['token', null]);

  await manager.save(shopOf(copy), { value: 'token of the copy' });
  renameSync(root, moved);
  addWorkspace({ name: 'Moved', rootPath: moved });
  await followMovedWorkspace(moved);
  expect([await tokenOf(moved), await tokenOf(copy)]).toEqual(['token', 'token of the copy']);
});

test('while a drive is away, a copy does not take over the sign-ins of the workspace on it', async () => {
  const root = addClient();
  await manager.save(addShop(root), { value: 'token' });
  const copy = `${addClient()}-copy`;
  cpSync(root, copy, { recursive: true });
  renameSync(dirname(root), `${dirname(root)}-away`);
  addWorkspace({ name: 'Copy', rootPath: copy });
  await followMovedWorkspace(copy);
  expect(await tokenOf(copy)).toBeNull();
  renameSync(`${dirname(root)}-away`, dirname(root));
  expect(await tokenOf(root)).toBe('token');
});

test('a credential that an earlier version stored by folder name is migrated, and bound to the current server of the source', async () => {
  const [a, b] = [addClient(), addClient()];
  addShop(a);
  await signInLongAgo(a);
  await migrateSourceCredentials();
  addShop(b);
  expect([await tokenOf(a), await tokenOf(b)]).toEqual(['old', null]);
  addSource(a, 'shop', { mcp: { url: 'https://other.example', authType: 'bearer' } });
  expect(await tokenOf(a)).toBeNull();
});

test('a key that an earlier version has renewed meanwhile takes the place of the older one', async () => {
  const root = addClient();
  await manager.save(addShop(root), { value: 'older' });
  await signInLongAgo(root);
  await migrateSourceCredentials();
  expect(await tokenOf(root)).toBe('old');
  expect(await getCredentialManager().list()).toHaveLength(1);
});

test('an old credential of unknown owner never replaces a newer sign-in', async () => {
  const [a, b] = [addClient(), addClient()];
  addShop(a);
  addShop(b);
  await signInLongAgo(a);
  await manager.save(shopOf(a), { value: 'newer' });
  rmSync(join(b, 'sources'), { recursive: true });
  await migrateSourceCredentials();
  expect(await tokenOf(a)).toBe('newer');
});

test('an old credential that could belong to either of two workspaces is not used', async () => {
  const [a, b] = [addClient(), addClient()];
  addShop(a);
  addShop(b);
  await signInLongAgo(a);
  await migrateSourceCredentials();
  expect([await tokenOf(a), await tokenOf(b)]).toEqual([null, null]);
  // The old credential may have belonged to the deleted source, so the other source must not receive it.
  await manager.delete(b, 'shop');
  expect(await getCredentialManager().list()).toEqual([]);
});

test('a new source takes no old credential away from another workspace', async () => {
  const [a, b] = [addClient(), addClient()];
  addShop(a);
  await signInLongAgo(a);
  await manager.delete(b, 'shop');
  await migrateSourceCredentials();
  expect(await tokenOf(a)).toBe('old');
});
