import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { createWorkspaceAtPath } from '../workspaces/index.ts';
import { ensureConfigDir } from './config-dir.ts';
import { getConfigPath, loadStoredConfig, saveConfig } from './stored-config.ts';

beforeAll(() => {
  ensureConfigDir();
});

const write = (config: unknown) => writeFileSync(getConfigPath(), JSON.stringify(config));
const saved = (): unknown => JSON.parse(readFileSync(getConfigPath(), 'utf8'));
const entry = (id: string, rootPath = `~/${id}`) => ({ id, name: id, rootPath, createdAt: 1 });

test.each([
  ['cut off', '{"workspaces": ['],
  ['without workspaces', '{}'],
  ['with something else for them', '{"workspaces": {}}'],
])('a file %s is no configuration', (_, text) => {
  writeFileSync(getConfigPath(), text);
  expect(loadStoredConfig()).toBeNull();
});

test('invalid values of an edited file are ignored or replaced', () => {
  write({
    workspaces: [null, 'text', { id: 'x' }, entry('a'), { id: 'b', rootPath: '~/b' }],
    activeWorkspaceId: 'gone',
    llmConnections: [null, { slug: 'old', type: 'openai' }],
    spellCheck: 'yes',
  });
  expect(loadStoredConfig()).toMatchObject({
    workspaces: [entry('a', join(homedir(), 'a')), { id: 'b', name: 'b', rootPath: join(homedir(), 'b') }],
    activeWorkspaceId: 'a',
    activeSessionId: null,
    llmConnections: [{ slug: 'old', type: 'openai' }],
    spellCheck: undefined,
  });
});

test('saving keeps unknown fields', () => {
  const config = {
    later: { x: 1 },
    workspaces: [{ ...entry('a'), later: 2 }],
    llmConnections: [{ slug: 's', later: 3 }],
  };
  write(config);
  const loaded = loadStoredConfig();
  if (!loaded) throw new Error('No configuration');
  saveConfig(loaded);
  expect(saved()).toEqual({ ...config, activeWorkspaceId: 'a', activeSessionId: null });
});

test('a workspace that has lost its configuration file gets a new one, and no folder is created for a missing drive', () => {
  const damaged = join(homedir(), 'damaged');
  createWorkspaceAtPath(damaged, 'Damaged');
  writeFileSync(join(damaged, 'config.json'), '{');
  mkdirSync(join(homedir(), 'lost/sessions'), { recursive: true });
  mkdirSync(join(homedir(), 'drive'));
  const onDrives = [entry('below', '~/drive/below'), entry('drive')];
  write({ workspaces: [...onDrives, entry('lost'), entry('damaged')] });

  expect(loadStoredConfig()?.workspaces).toHaveLength(4);
  expect(readdirSync(join(homedir(), 'drive'))).toEqual([]);
  expect(existsSync(join(homedir(), 'lost/config.json'))).toBe(true);
  expect(readFileSync(join(damaged, 'config.json'), 'utf8')).toBe('{');
});

test('a workspace that cannot be restored does not prevent the others from being restored', () => {
  for (const id of ['blocked', 'a']) mkdirSync(join(homedir(), id, 'sessions'), { recursive: true });
  writeFileSync(join(homedir(), 'blocked/sources'), '');
  write({ workspaces: [entry('blocked'), entry('a')] });
  expect(loadStoredConfig()?.workspaces).toHaveLength(2);
  expect(existsSync(join(homedir(), 'a/config.json'))).toBe(true);
});
