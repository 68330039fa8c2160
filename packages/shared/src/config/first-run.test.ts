import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { getCredentialManager } from '../credentials/index.ts';
import { CONFIG_DIR, DEFAULT_WORKSPACES_DIR } from '../directories/index.ts';
import { createWorkspaceAtPath } from '../workspaces/index.ts';
import { ensureConfigDir } from './config-dir.ts';
import { clearAllConfig, ensureUsableConfig } from './first-run.ts';
import { getConfigPath } from './stored-config.ts';
import { getWorkspaces } from './workspace-list.ts';

beforeAll(() => {
  ensureConfigDir();
});

beforeEach(() => {
  rmSync(getConfigPath(), { recursive: true, force: true });
  rmSync(DEFAULT_WORKSPACES_DIR, { recursive: true, force: true });
});

const names = () => getWorkspaces().map(({ name }) => name);

test('the first start creates a workspace, and the next one changes nothing', () => {
  expect(ensureUsableConfig()).toBeNull();
  expect(names()).toEqual(['My Workspace']);
  expect(existsSync(join(DEFAULT_WORKSPACES_DIR, 'my-workspace/config.json'))).toBe(true);

  const config = readFileSync(getConfigPath(), 'utf8');
  expect(ensureUsableConfig()).toBeNull();
  expect(readFileSync(getConfigPath(), 'utf8')).toBe(config);
});

test.each(['', '{"workspaces": [', '{"llmConnections": []}'])(
  'a start with the damaged file "%s" keeps it and finds the workspaces again',
  (damaged) => {
    createWorkspaceAtPath(join(DEFAULT_WORKSPACES_DIR, 'old'), 'Old');
    writeFileSync(getConfigPath(), damaged);
    const keptFile = ensureUsableConfig();
    expect(keptFile && readFileSync(keptFile, 'utf8')).toBe(damaged);
    expect(names()).toEqual(['Old']);
  },
);

test('a start without the file finds the workspaces again', () => {
  createWorkspaceAtPath(join(DEFAULT_WORKSPACES_DIR, 'old'), 'Old');
  expect(ensureUsableConfig()).toBeNull();
  expect(names()).toEqual(['Old']);
});

test('a file that cannot be read prevents the start, and is not moved', () => {
  mkdirSync(getConfigPath());
  expect(() => ensureUsableConfig()).toThrow('EISDIR');
  expect(existsSync(getConfigPath())).toBe(true);
});

test('clearing the configuration deletes everything except the workspace folders', async () => {
  ensureUsableConfig();
  const credentials = getCredentialManager();
  const secret = { type: 'llm_api_key', connectionSlug: 'one' } as const;
  await credentials.set(secret, { value: 'secret' });
  mkdirSync(join(CONFIG_DIR, 'workspaces/id/agents'), { recursive: true });

  await clearAllConfig();
  await clearAllConfig();
  expect(existsSync(join(CONFIG_DIR, 'workspaces'))).toBe(false);
  expect(existsSync(join(homedir(), '.zorva-agent/credentials.enc'))).toBe(false);
  expect(existsSync(join(DEFAULT_WORKSPACES_DIR, 'my-workspace'))).toBe(true);

  await credentials.set({ ...secret, connectionSlug: 'two' }, { value: 'new' });
  expect(await credentials.get(secret)).toBeNull();
});
