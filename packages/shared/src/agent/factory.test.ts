import type { LlmConnection } from '@zorva-agent/core';
import { beforeAll, expect, test } from 'vitest';
import { saveConfig } from '../config/index.ts';
import { createBackendFromConnection, createConfigFromConnection, resolveSessionConnection } from './factory.ts';

const workspace = { id: 'w', name: 'W', rootPath: '/w', createdAt: 1 };

function connection(slug: string, fields: Partial<LlmConnection> = {}): LlmConnection {
  return { slug, name: slug.toUpperCase(), providerType: 'anthropic', authType: 'api_key', createdAt: 1, ...fields };
}

beforeAll(() =>
  saveConfig({
    workspaces: [],
    activeWorkspaceId: null,
    activeSessionId: null,
    llmConnections: [
      connection('one'),
      connection('two', { providerType: 'copilot' }),
      connection('three', { providerType: 'openai', codexPath: '/nowhere/codex' }),
    ],
    defaultLlmConnection: 'two',
  }),
);

test.each([
  ['one', 'two', 'one'],
  ['gone', 'one', 'one'],
  ['gone', 'gone', 'two'],
  [undefined, undefined, 'two'],
])('a session with %s in a workspace with %s has the connection %s', (own, ofWorkspace, slug) => {
  expect(resolveSessionConnection(own, ofWorkspace)?.slug).toBe(slug);
});

test('the connection says which runtime and model an agent has', () => {
  const base = { provider: 'openai', workspace, model: '' } as const;
  const bedrock = connection('aws', { providerType: 'bedrock', authType: 'environment', defaultModel: 'claude-x' });
  const config = { provider: 'anthropic', authType: undefined, connectionSlug: 'aws', model: 'claude-x' };
  expect(createConfigFromConnection(bedrock, base)).toMatchObject(config);
  expect(createConfigFromConnection(bedrock, { ...base, model: 'claude-y' }).model).toBe('claude-y');
});

test.each([
  ['gone', 'LLM connection not found: gone'],
  ['two', "provider 'copilot' does not support auth type 'api_key'. Please update the connection settings for 'TWO'."],
  ['three', 'Codex binary not found at path: /nowhere/codex.'],
])('no agent for the connection %s', (slug, message) => {
  expect(() => createBackendFromConnection(slug, { provider: 'anthropic', workspace })).toThrow(message);
});
