import type { CredentialId } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { accountToCredentialId, credentialIdToAccount } from './index.ts';

const ids: [string, CredentialId][] = [
  ['claude_oauth::global', { type: 'claude_oauth' }],
  ['llm_oauth::claude-max', { type: 'llm_oauth', connectionSlug: 'claude-max' }],
  ['workspace_oauth::ws_1', { type: 'workspace_oauth', workspaceId: 'ws_1' }],
  ['source_oauth::work::github', { type: 'source_oauth', workspaceId: 'work', sourceId: 'github' }],
  // Here the workspace's id contains "::", because it is a path, and the user has chosen the name of the folder.
  ['source_oauth::a::b::c', { type: 'source_oauth', workspaceId: 'a::b', sourceId: 'c' }],
  ['source_oauth::a:::b', { type: 'source_oauth', workspaceId: 'a:', sourceId: 'b' }],
];

test.each(ids)('the account key %s belongs to exactly one credential', (account, id) => {
  expect(credentialIdToAccount(id)).toBe(account);
  expect(accountToCredentialId(account)).toEqual(id);
});

test('sources of different workspaces never share an account key', () => {
  const odd = { type: 'source_oauth', workspaceId: 'a', sourceId: 'b::c' } satisfies CredentialId;
  expect(credentialIdToAccount(odd)).not.toBe('source_oauth::a::b::c');
  expect(accountToCredentialId(credentialIdToAccount(odd))).toEqual(odd);
});

test('without its scope, a credential is the global one of its type', () => {
  expect(credentialIdToAccount({ type: 'llm_api_key' })).toBe('llm_api_key::global');
  expect(credentialIdToAccount({ type: 'source_basic', workspaceId: 'work' })).toBe('source_basic::global');
  expect(accountToCredentialId('source_basic::global')).toEqual({ type: 'source_basic' });
});

test.each(['', '::global', 'password::global', 'claude_oauth', 'claude_oauth::work', 'source_oauth::work'])(
  '"%s" is no account key',
  (account) => expect(accountToCredentialId(account)).toBeNull(),
);
