import type { ConnectionModel, LlmConnection, LlmProviderType } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import {
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  getMiniModel,
  isSessionConnectionUnavailable,
  isValidProviderAuthCombination,
  isValidSlug,
  resolveEffectiveConnectionSlug,
} from './connection-rules.ts';
import { getModelDisplayName, getModelShortName, MODEL_REGISTRY } from './models.ts';

const connection = (slug: string, providerType: LlmProviderType = 'anthropic', models?: ConnectionModel[]) =>
  ({ slug, name: slug, providerType, authType: 'oauth', models, createdAt: 1 }) satisfies LlmConnection;

test.each([
  ['claude-haiku-4-5-20251001', 'Haiku 4.5', 'Haiku'],
  ['claude-sonnet-4-20250514', 'Sonnet 4', 'Sonnet'],
  ['claude-opus-9-1', 'Opus 9.1', 'Opus'],
  ['openai/gpt-5.2-codex', 'Openai/gpt 5.2.codex', 'gpt-5.2-codex'],
  ['gpt-5.2', 'Gpt 5.2', 'gpt-5.2'],
  ['small', 'Small', 'Small'],
  ['claude-', 'claude-', ''],
])('%s is shown as "%s" and "%s"', (id, name, shortName) => {
  expect([getModelDisplayName(id), getModelShortName(id)]).toEqual([name, shortName]);
});

test.each<[string, LlmProviderType, ConnectionModel[] | undefined, string | undefined]>([
  ['known by its id', 'openai', ['gpt-4o', 'gpt-4o-mini', 'o3'], 'gpt-4o-mini'],
  ['known by its name', 'vertex', [{ id: 'a', name: 'Claude Haiku' }, 'b'], 'a'],
  ['the last one when none is known', 'bedrock', ['opus', { id: 'sonnet' }], 'sonnet'],
  ['not a Gemini', 'copilot', ['gemini-3-pro', 'gpt-5-mini', 'gpt-5'], 'gpt-5-mini'],
  ['none without models', 'copilot', undefined, undefined],
])('the small model is %s', (_, providerType, models, small) => {
  expect(getMiniModel(connection('x', providerType, models))).toBe(small);
});

test('each connection gets its own copy of the model list', () => {
  const [first] = getDefaultModelsForConnection('anthropic');
  if (typeof first !== 'object') throw new Error('No record');
  first.name = 'changed';
  expect(MODEL_REGISTRY[0]?.name).toBe('Opus 4.6');
  expect(getDefaultModelForConnection('copilot')).toBe('claude-opus-4-6');
});

test('a session uses its own connection, or else the default of the workspace, or else the global one', () => {
  const connections = ['first', 'second'].map((slug) => ({
    ...connection(slug),
    isAuthenticated: true,
    isDefault: slug === 'second',
  }));
  expect(resolveEffectiveConnectionSlug('own', 'workspace', connections)).toBe('own');
  expect(resolveEffectiveConnectionSlug(null, 'workspace', connections)).toBe('workspace');
  expect(resolveEffectiveConnectionSlug(undefined, undefined, connections)).toBe('second');
  expect(resolveEffectiveConnectionSlug(undefined, undefined, connections.slice(0, 1))).toBe('first');
  expect(resolveEffectiveConnectionSlug(undefined, undefined, [])).toBeUndefined();
  expect(isSessionConnectionUnavailable('own', connections)).toBe(true);
  expect(isSessionConnectionUnavailable(undefined, connections)).toBe(false);
});

test('only supported combinations of provider and sign-in, and only valid slugs, are accepted', () => {
  expect(isValidProviderAuthCombination('openai_compat', 'none')).toBe(true);
  expect(isValidProviderAuthCombination('openai_compat', 'api_key')).toBe(false);
  expect(['a', 'a-b', 'a--1', '-a', 'a-', 'A', ''].filter(isValidSlug)).toEqual(['a', 'a-b', 'a--1']);
});
