import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { getCredentialManager } from '../credentials/index.ts';
import { recordLog } from '../utils/test-log.ts';
import { createWorkspaceAtPath, loadWorkspaceConfig } from '../workspaces/index.ts';
import { ensureConfigDir } from './config-dir.ts';
import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from './migrations.ts';
import { ANTHROPIC_MODELS } from './models.ts';
import { getConfigPath } from './stored-config.ts';

beforeAll(() => {
  ensureConfigDir();
});

const write = (config: object) => writeFileSync(getConfigPath(), JSON.stringify({ workspaces: [], ...config }));
const saved = () => JSON.parse(readFileSync(getConfigPath(), 'utf8'));

function start() {
  migrateLegacyLlmConnectionsConfig();
  migrateOrphanedDefaultConnections();
  return saved();
}

const ids = (models: (string | { id: string })[]) =>
  models.map((model) => (typeof model === 'string' ? model : model.id));
const anthropic = { slug: 'a', name: 'A', providerType: 'anthropic', authType: 'oauth', createdAt: 1 };

test.each([
  [
    'a Claude subscription',
    { authType: 'oauth_token', model: 'claude-haiku-4-5-20251001' },
    { slug: 'claude-max', providerType: 'anthropic', authType: 'oauth', defaultModel: 'claude-haiku-4-5-20251001' },
  ],
  [
    'a model that is no longer built in',
    { authType: 'api_key', model: 'claude-sonnet-4-20250514' },
    { slug: 'anthropic-api', authType: 'api_key', defaultModel: 'claude-sonnet-4-20250514' },
  ],
  [
    'an endpoint with a model of its own',
    { authType: 'api_key', anthropicBaseUrl: 'https://llm.example', customModel: 'kimi', model: 'claude-opus-4-6' },
    { providerType: 'anthropic_compat', baseUrl: 'https://llm.example', defaultModel: 'kimi' },
  ],
  [
    'a model without the endpoint it was for',
    { authType: 'codex_oauth', customModel: 'kimi' },
    { slug: 'codex', providerType: 'openai', defaultModel: 'gpt-5.3-codex' },
  ],
])('%s becomes a connection', (_, older, connection) => {
  write(older);
  const config = start();
  expect(config.llmConnections).toMatchObject([connection]);
  expect(config.defaultLlmConnection).toBe(config.llmConnections[0].slug);
  expect(config).not.toHaveProperty('authType');

  // The next start must not change the user's choice.
  const [{ defaultModel, models }] = start().llmConnections;
  expect(defaultModel).toBe(config.llmConnections[0].defaultModel);
  expect(ids(models)).toContain(defaultModel);
});

test('an OpenAI key without an endpoint creates no connection', () => {
  const warn = recordLog('warn');
  write({ authType: 'codex_api_key' });
  expect(start()).toEqual({ workspaces: [], activeWorkspaceId: null, activeSessionId: null, llmConnections: [] });
  expect(warn).toEqual([[expect.stringContaining('providerType=openai_compat, authType=api_key')]]);
});

test('missing fields of connections are filled in', () => {
  write({
    model: 'gpt-5.1-codex-mini',
    modelDefaults: { anthropic: 'claude-mine', openai: 5 },
    defaultLlmConnection: 'gone',
    llmConnections: [
      anthropic,
      { ...anthropic, slug: 'old', providerType: undefined, type: 'openai', authType: 'api_key', baseUrl: 'https://x' },
      { ...anthropic, slug: 'openai', providerType: undefined, type: 'openai' },
      { ...anthropic, slug: 'lost', models: ['x', 'y'], defaultModel: 'z' },
      { ...anthropic, slug: 'edited', models: 'x', defaultModel: 'z' },
      { ...anthropic, slug: 'copilot', providerType: 'copilot' },
    ],
  });
  const config = start();
  expect(config).toMatchObject({
    defaultLlmConnection: 'a',
    llmConnections: [
      { defaultModel: 'claude-mine' },
      { providerType: 'openai_compat', authType: 'api_key_with_endpoint', defaultModel: 'gpt-5.1-codex-mini' },
      { providerType: 'openai', authType: 'oauth', defaultModel: 'gpt-5.3-codex' },
      { defaultModel: 'x' },
      { models: 'x', defaultModel: 'z' },
      { models: [], defaultModel: 'claude-opus-4-6' },
    ],
  });
  expect(config).not.toHaveProperty('model');
  expect(config).not.toHaveProperty('modelDefaults');
});

test('Opus 4.6 is added to an older list of models, and a chosen Opus 4.5 stays chosen', () => {
  const opus45 = { id: 'claude-opus-4-5-20251101', name: 'Opus 4.5' };
  const chosen = { ...anthropic, defaultModel: opus45.id };
  write({
    llmConnections: [
      chosen,
      { ...chosen, slug: 'b', models: ['x', opus45] },
      { ...chosen, slug: 'c', models: [opus45.id, 'claude-opus-4-6'] },
      { ...chosen, slug: 'd', models: [opus45.id], providerType: 'bedrock' },
    ],
  });
  start();
  const listOf = (models: unknown) => ({ models, defaultModel: opus45.id });
  expect(start().llmConnections).toMatchObject([
    listOf(ANTHROPIC_MODELS),
    listOf(['x', { id: 'claude-opus-4-6', name: 'Opus 4.6' }, opus45]),
    listOf([opus45.id, 'claude-opus-4-6']),
    listOf([opus45.id]),
  ]);
});

test('a start with nothing to change writes nothing', () => {
  write({ llmConnections: [anthropic, { ...anthropic, slug: 'copilot', providerType: 'copilot' }] });
  start();
  const text = ` ${readFileSync(getConfigPath(), 'utf8')}`;
  writeFileSync(getConfigPath(), text);
  start();
  expect(readFileSync(getConfigPath(), 'utf8')).toBe(text);
});

test('a workspace keeps only a default connection that exists', () => {
  const folders = ['gone', 'a'].map((slug) => {
    const rootPath = join(homedir(), slug);
    createWorkspaceAtPath(rootPath, slug, { defaultLlmConnection: slug, model: 'claude-opus-4-5-20251101' });
    return rootPath;
  });
  write({ workspaces: folders.map((rootPath) => ({ id: rootPath, rootPath })), llmConnections: [anthropic] });
  start();
  const defaults = folders.map((folder) => loadWorkspaceConfig(folder)?.defaults);
  expect(defaults.map((found) => found?.defaultLlmConnection)).toEqual([undefined, 'a']);
  expect(defaults.map((found) => found?.model)).toEqual(['claude-opus-4-5-20251101', 'claude-opus-4-5-20251101']);
});

test('credentials move only to a connection that exists and has none', async () => {
  const credentials = getCredentialManager();
  const claude = { accessToken: 'old', refreshToken: 'r', expiresAt: 7 };
  await credentials.setClaudeOAuthCredentials(claude);
  await credentials.setApiKey('key');

  write({ llmConnections: [] });
  await migrateLegacyCredentials();
  expect(await credentials.getClaudeOAuth()).toBe('old');
  expect(await credentials.getApiKey()).toBe('key');

  await credentials.setLlmApiKey('anthropic-api', 'newer');
  write({ llmConnections: ['claude-max', 'anthropic-api'].map((slug) => ({ ...anthropic, slug })) });
  await migrateLegacyCredentials();
  expect(await credentials.getLlmOAuth('claude-max')).toMatchObject(claude);
  expect(await credentials.getClaudeOAuth()).toBeNull();
  expect(await credentials.getLlmApiKey('anthropic-api')).toBe('newer');
  expect(await credentials.getApiKey()).toBe('key');
});
