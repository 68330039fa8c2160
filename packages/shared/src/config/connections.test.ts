import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LlmConnection } from '@zorva-agent/core';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { getCredentialManager } from '../credentials/index.ts';
import { createWorkspaceAtPath, loadWorkspaceConfig } from '../workspaces/index.ts';
import { ensureConfigDir } from './config-dir.ts';
import {
  addLlmConnection,
  deleteLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  getLlmConnections,
  setDefaultLlmConnection,
  touchLlmConnection,
  updateLlmConnection,
  validateCodexPath,
} from './connections.ts';
import { getConfigPath, saveConfig } from './stored-config.ts';

beforeAll(() => {
  ensureConfigDir();
});

beforeEach(() => saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null }));

const connection = (slug: string, more?: Partial<LlmConnection>): LlmConnection => ({
  slug,
  name: slug,
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 0,
  ...more,
});
const fileText = () => readFileSync(getConfigPath(), 'utf8');

test('there is a default connection as long as there are connections', () => {
  expect(getDefaultLlmConnection()).toBeNull();
  expect(addLlmConnection(connection('a'))).toBe(true);
  expect(addLlmConnection(connection('b', { createdAt: 5 }))).toBe(true);
  expect(addLlmConnection(connection('a', { name: 'other' }))).toBe(false);
  expect(getLlmConnections()).toMatchObject([
    { name: 'a', createdAt: expect.any(Number) },
    { name: 'b', createdAt: 5 },
  ]);
  expect(getLlmConnection('a')?.createdAt).toBeGreaterThan(0);
  expect(getDefaultLlmConnection()).toBe('a');

  expect(setDefaultLlmConnection('none')).toBe(false);
  expect(setDefaultLlmConnection('b')).toBe(true);
  expect(deleteLlmConnection('b')).toBe(true);
  expect(getDefaultLlmConnection()).toBe('a');
  expect(deleteLlmConnection('a')).toBe(true);
  expect(deleteLlmConnection('a')).toBe(false);
  expect(fileText()).not.toContain('defaultLlmConnection');
});

test('an update can remove optional values, but no required ones', () => {
  addLlmConnection(connection('a', { baseUrl: 'https://llm.example', defaultModel: 'm', createdAt: 5 }));
  touchLlmConnection('a');
  const foreign = { slug: 'b', other: 1 };
  expect(updateLlmConnection('a', { name: undefined, baseUrl: null, models: ['x'], ...foreign })).toBe(true);
  expect(getLlmConnections()).toEqual([
    {
      ...connection('a', { baseUrl: null, defaultModel: 'm', models: ['x'], createdAt: 5 }),
      lastUsedAt: expect.any(Number),
    },
  ]);
  expect(updateLlmConnection('b', { name: 'x' })).toBe(false);
});

test('a deleted connection is removed together with its secrets and from the defaults of workspaces', async () => {
  const folders = ['one', 'two'].map((name) => join(homedir(), name));
  folders.forEach((folder, index) =>
    createWorkspaceAtPath(folder, 'W', { defaultLlmConnection: index === 0 ? 'a' : 'b' }),
  );
  saveConfig({
    workspaces: folders.map((rootPath) => ({ id: rootPath, name: 'W', rootPath, createdAt: 1 })),
    activeWorkspaceId: null,
    activeSessionId: null,
    llmConnections: [connection('a'), connection('b')],
  });
  const credentials = getCredentialManager();
  await credentials.setLlmApiKey('a', 'secret');
  await credentials.setLlmApiKey('b', 'secret');

  deleteLlmConnection('a');
  expect(folders.map((folder) => loadWorkspaceConfig(folder)?.defaults.defaultLlmConnection)).toEqual([undefined, 'b']);
  await expect.poll(() => credentials.getLlmApiKey('a')).toBeNull();
  expect(await credentials.getLlmApiKey('b')).toBe('secret');
});

test('invalid models in an edited file are ignored', () => {
  const llmConnections = [
    { ...connection('text'), models: 'gpt' },
    { ...connection('mixed'), models: [null, 5, {}, 'a', { id: 'b' }] },
  ];
  writeFileSync(getConfigPath(), JSON.stringify({ workspaces: [], llmConnections }));
  expect(getLlmConnections().map(({ models }) => models)).toEqual([[], ['a', { id: 'b' }]]);
  touchLlmConnection('text');
  expect(fileText()).toContain('"gpt"');

  rmSync(getConfigPath());
  expect(getLlmConnections()).toEqual([]);
  expect(addLlmConnection(connection('a'))).toBe(false);
});

test('the path of the Codex program must exist', () => {
  const codex = connection('codex', { providerType: 'openai', codexPath: join(homedir(), 'none') });
  expect(validateCodexPath(codex)).toMatchObject({ isValid: false, error: expect.stringContaining(homedir()) });
  expect(validateCodexPath({ ...codex, codexPath: getConfigPath() })).toEqual({ isValid: true });
  expect(validateCodexPath({ ...codex, codexPath: null })).toEqual({ isValid: true });
});
