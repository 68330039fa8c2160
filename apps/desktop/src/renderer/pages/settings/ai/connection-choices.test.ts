import type { LlmConnectionWithStatus } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { describeConnection, getModelOptionsForConnection, sortConnections } from './connection-choices.ts';

const connection = (fields: Partial<LlmConnectionWithStatus>): LlmConnectionWithStatus => ({
  slug: 'a',
  name: 'A',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 1,
  isAuthenticated: true,
  isDefault: false,
  ...fields,
});

test.each<[Partial<LlmConnectionWithStatus>, string]>([
  [{}, 'Anthropic API · api.anthropic.com'],
  [{ authType: 'oauth', isAuthenticated: false }, 'Anthropic Subscription · 未認証'],
  [{ providerType: 'openai_compat', baseUrl: 'http://me:secret@box:8080/v1?key=k' }, 'OpenAI Compatible · box:8080'],
  [{ providerType: 'openai_compat', baseUrl: 'box:8080' }, 'OpenAI Compatible · box:8080'],
  [{ providerType: 'bedrock' }, 'AWS Bedrock'],
])('%j reads %s', (fields, text) => expect(describeConnection(connection(fields))).toBe(text));

test('the default connection comes first, then the providers in their order, then the names', () => {
  const sorted = sortConnections([
    connection({ name: 'e', providerType: 'anthropic_compat' }),
    connection({ name: 'd', providerType: 'bedrock' }),
    connection({ name: 'c', providerType: 'copilot' }),
    connection({ name: 'x' }),
    connection({ name: 'z', providerType: 'vertex', isDefault: true }),
  ]);
  expect(sorted.map(({ name }) => name).join('')).toBe('zxcde');
});

test('without a list of its own, a provider offers the built-in models and an endpoint none', () => {
  expect(getModelOptionsForConnection(connection({ models: [] }))).not.toEqual([]);
  expect(getModelOptionsForConnection(connection({ providerType: 'anthropic_compat' }))).toEqual([]);
  expect(getModelOptionsForConnection(connection({ models: ['own'] }))).toMatchObject([{ value: 'own' }]);
});
