import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { getCredentialManager } from '../credentials/index.ts';
import { DEFAULT_WORKSPACES_DIR } from '../directories/index.ts';
import { createWorkspaceAtPath } from '../workspaces/index.ts';
import { ensureConfigDir } from './config-dir.ts';
import { getConfigPath, loadStoredConfig, saveConfig } from './stored-config.ts';
import {
  addWorkspace,
  getActiveWorkspace,
  getWorkspaceByNameOrId,
  getWorkspaces,
  removeWorkspace,
  syncWorkspaces,
} from './workspace-list.ts';

beforeAll(() => {
  ensureConfigDir();
});

beforeEach(() => {
  rmSync(DEFAULT_WORKSPACES_DIR, { recursive: true, force: true });
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
});

const path = (name: string) => join(homedir(), name);
const add = (name: string, rootPath = path(name)) => addWorkspace({ name, rootPath });

test('the first workspace is the active one until it is removed', async () => {
  const [one, two] = [add('one'), add('two')];
  expect(getActiveWorkspace()).toEqual(one);
  expect(await removeWorkspace(one.id)).toBe(true);
  expect(getActiveWorkspace()).toEqual(two);
  expect(await removeWorkspace(two.id)).toBe(true);
  expect(await removeWorkspace(two.id)).toBe(false);
  expect(loadStoredConfig()?.activeWorkspaceId).toBeNull();
});

test('a folder is registered once, however its path is written', () => {
  const old = add('one');
  const again = add('New name', '~/x/../one/');
  expect(again).toMatchObject({ id: old.id, createdAt: old.createdAt, name: 'New name' });
  expect(getWorkspaces()).toHaveLength(1);
});

test('without a configuration, nothing can be added', () => {
  rmSync(getConfigPath());
  expect(() => add('one')).toThrow('No config found');
  expect(getWorkspaces()).toEqual([]);
});

test('a workspace shows the name and the icon of its folder, or the web icon that the user chose', () => {
  const root = path('icons #1');
  createWorkspaceAtPath(root, 'Given Name');
  writeFileSync(join(root, 'icon.png'), '');
  const { id } = add('other', root);
  expect(getWorkspaceByNameOrId('given name')).toMatchObject({
    id,
    name: 'Given Name',
    iconUrl: expect.stringMatching(/^file:\/\/.*\/icons%20%231\/icon\.png\?t=\d+$/),
  });
  addWorkspace({ name: 'other', rootPath: root, iconUrl: 'https://icons.example/a.png' });
  expect(getWorkspaceByNameOrId(id)?.iconUrl).toBe('https://icons.example/a.png');
});

test('found workspaces are registered, each under an id of its own', () => {
  const root = join(DEFAULT_WORKSPACES_DIR, 'found');
  const { id } = createWorkspaceAtPath(root, 'Found');
  cpSync(root, `${root}-copy`, { recursive: true });
  mkdirSync(join(DEFAULT_WORKSPACES_DIR, 'no-workspace'));
  syncWorkspaces();
  syncWorkspaces();
  const ids = getWorkspaces().map((entry) => entry.id);
  expect(ids).toContain(id);
  expect(new Set(ids).size).toBe(2);
  expect(ids).toHaveLength(2);
});

test('removing a workspace deletes its credentials, unless another workspace with the same folder name uses them', async () => {
  const credentials = getCredentialManager();
  const secret = { type: 'source_bearer', workspaceId: 'work', sourceId: 'github' } as const;
  await credentials.set(secret, { value: 'secret' });
  const [here, there] = [add('here', path('here/work')), add('there', path('there/work'))];

  await removeWorkspace(here.id);
  expect(await credentials.get(secret)).toMatchObject({ value: 'secret' });
  await removeWorkspace(there.id);
  expect(await credentials.get(secret)).toBeNull();
});
