import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LlmAuthType, LlmConnection, LlmProviderType } from '@zorva-agent/core';
import { beforeEach, describe, expect, test } from 'vitest';
import { ensureInstanceDir } from '../directories/index.ts';
import { CredentialManager } from './index.ts';

const folder = ensureInstanceDir();
let manager: CredentialManager;

beforeEach(() => {
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true });
  manager = new CredentialManager();
});

test('each kind of credential comes back as it was stored', async () => {
  const claude = { accessToken: 'a', refreshToken: 'b', expiresAt: 1, source: 'native' as const };
  const oauth = { accessToken: 'a', refreshToken: 'b', expiresAt: 1, idToken: 'c' };
  const workspace = { accessToken: 'a', tokenType: 'Bearer', clientId: 'b' };
  const iam = { accessKeyId: 'a', secretAccessKey: 'b', region: 'c', sessionToken: 'd' };
  const account = { serviceAccountJson: '{}', projectId: 'a', region: 'b', email: 'c' };
  await manager.setApiKey('key');
  await manager.setClaudeOAuthCredentials(claude);
  await manager.setLlmApiKey('one', 'key-1');
  await manager.setLlmOAuth('one', oauth);
  await manager.setLlmIamCredentials('one', iam);
  await manager.setLlmServiceAccount('one', account);
  await manager.setWorkspaceOAuth('one', workspace);

  expect(await manager.getApiKey()).toBe('key');
  expect(await manager.getClaudeOAuth()).toBe('a');
  expect(await manager.getClaudeOAuthCredentials()).toEqual(claude);
  expect(await manager.getLlmApiKey('one')).toBe('key-1');
  expect(await manager.getLlmOAuth('one')).toEqual(oauth);
  expect(await manager.getLlmIamCredentials('one')).toEqual(iam);
  expect(await manager.getLlmServiceAccount('one')).toEqual(account);
  expect(await manager.getWorkspaceOAuth('one')).toEqual(workspace);
});

test('a setter replaces the whole record, and an empty secret counts as missing', async () => {
  await manager.setLlmOAuth('one', { accessToken: 'a', refreshToken: 'b' });
  await manager.setLlmOAuth('one', { accessToken: 'c' });
  expect(await manager.getLlmOAuth('one')).toEqual({ accessToken: 'c' });
  await manager.setLlmApiKey('one', '');
  expect(await manager.getLlmApiKey('one')).toBeNull();
});

test('deleting the credentials of a connection or a workspace keeps all others', async () => {
  await manager.setLlmApiKey('work', 'a');
  await manager.setLlmOAuth('work', { accessToken: 'a' });
  await manager.setLlmApiKey('other', 'a');
  await manager.setWorkspaceOAuth('work', { accessToken: 'a' });
  await manager.set({ type: 'source_basic', workspaceId: 'work', sourceId: 'mail' }, { value: 'a' });
  await manager.set({ type: 'source_basic', workspaceId: 'work-2', sourceId: 'mail' }, { value: 'a' });
  expect(await manager.list({ workspaceId: 'work' })).toHaveLength(2);

  await manager.deleteWorkspaceCredentials('work');
  expect(await manager.list()).toHaveLength(4);
  await manager.deleteLlmCredentials('work');
  expect(await manager.list()).toEqual([
    { type: 'llm_api_key', connectionSlug: 'other' },
    { type: 'source_basic', workspaceId: 'work-2', sourceId: 'mail' },
  ]);
});

test.each<[string, Parameters<CredentialManager['isExpired']>[0], boolean]>([
  ['ends in 4 minutes', { expiresAt: Date.now() + 4 * 60_000 }, true],
  ['ends in 6 minutes', { expiresAt: Date.now() + 6 * 60_000 }, false],
  ['has no known end and can be refreshed', { refreshToken: 'a' }, true],
  ['is a key', {}, false],
])('a token that %s', (_, credential, isExpired) => expect(manager.isExpired(credential)).toBe(isExpired));

describe('whether a connection can sign in', () => {
  const expired = { accessToken: 'a', expiresAt: 1 };

  test.each<[string, LlmAuthType, LlmProviderType, Parameters<CredentialManager['setLlmOAuth']>[1] | null, boolean]>([
    ['nothing needed', 'environment', 'bedrock', null, true],
    ['no key', 'api_key', 'anthropic', null, false],
    ['no tokens', 'oauth', 'anthropic', null, false],
    ['a token without end', 'oauth', 'anthropic', { accessToken: 'a' }, true],
    ['an expired token', 'oauth', 'anthropic', expired, false],
    ['an expired token that can be refreshed', 'oauth', 'anthropic', { ...expired, refreshToken: 'b' }, true],
    ['no identity token', 'oauth', 'openai', { accessToken: 'a' }, false],
    ['an identity token', 'oauth', 'openai', { accessToken: 'a', idToken: 'b' }, true],
  ])('%s', async (_, authType, providerType, tokens, canSignIn) => {
    if (tokens) await manager.setLlmOAuth('one', tokens);
    expect(await manager.hasLlmCredentials('one', authType, providerType)).toBe(canSignIn);
  });
});

describe('the health check', () => {
  const connection: LlmConnection = {
    slug: 'one',
    name: 'My Claude',
    providerType: 'anthropic',
    authType: 'oauth',
    createdAt: 1,
  };
  const server: LlmConnection = {
    slug: 'two',
    name: 'My server',
    providerType: 'anthropic_compat',
    authType: 'api_key_with_endpoint',
    baseUrl: 'http://127.0.0.1:1',
    createdAt: 1,
  };
  const issuesOf = async (...connections: LlmConnection[]) => (await manager.checkHealth(() => connections)).issues;

  test('names the default connection that has no credentials', async () => {
    expect(await manager.checkHealth(() => [])).toEqual({ healthy: true, issues: [] });
    expect(await manager.checkHealth(() => [connection, server])).toEqual({
      healthy: false,
      issues: [
        {
          type: 'no_default_credentials',
          message: 'No credentials found for default connection "My Claude".',
        },
      ],
    });
    expect(await issuesOf(server, connection)).toEqual([]);
    const unreadable = () => {
      throw new Error('config.json is damaged');
    };
    expect((await manager.checkHealth(unreadable)).issues).toEqual([]);
  });

  test('reports a damaged file until every connection can sign in again', async () => {
    const damaged = [expect.objectContaining({ type: 'file_corrupted', error: expect.any(String) })];
    writeFileSync(join(folder, 'credentials.enc'), 'no credentials');
    expect(await issuesOf(server)).toEqual(damaged);
    await manager.setLlmApiKey('another', 'a');
    expect(await issuesOf(connection)).toEqual(damaged);
    expect(await issuesOf(server, connection)).toEqual(damaged);
    expect(await issuesOf(server)).toEqual([]);
    await manager.setLlmOAuth('one', { accessToken: 'a' });
    expect(await issuesOf(server, connection)).toEqual([]);
  });
});
