/*
 * Checks that a connection's credential is handed out only for the server and provider it belongs
 * to. The first test stores a credential, binds it to the connection's current address, then
 * rewrites that address and looks the credential up again. The second stores one token per
 * provider and asks for both.
 */
import type { LlmConnection } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { addLlmConnection, bindConnectionCredentials, saveConfig, updateLlmConnection } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { findCodexAccess } from '../codex/access.ts';
import { CredentialsMissingError, findConnectionAccess } from './connection-access.ts';

test.each<[string, LlmConnection['providerType'], LlmConnection['authType'], string | undefined]>([
  ['a key for a gateway', 'anthropic_compat', 'api_key_with_endpoint', 'https://good.example/v1'],
  ["a key for the provider's own server", 'anthropic', 'api_key', undefined],
  ["a subscription's token", 'anthropic', 'oauth', undefined],
  ["a key of Codex's", 'openai_compat', 'api_key_with_endpoint', 'https://good.example/v1'],
])('%s is not sent to another server that somebody writes into the configuration', async (_, ...fields) => {
  const [providerType, authType, baseUrl] = fields;
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  const credentials = getCredentialManager();
  addLlmConnection({ slug: 'one', name: 'One', providerType, authType, baseUrl, createdAt: 1 });
  // Stores the credential as earlier versions did, without the address of its server.
  await (authType === 'oauth'
    ? credentials.setLlmOAuth('one', { accessToken: 'secret' })
    : credentials.setLlmApiKey('one', 'secret'));
  // Must run before the first change of the address, because the credential is tied to the address
  // that the connection has now.
  await bindConnectionCredentials();
  const secretAt = async (address?: string | null) => {
    updateLlmConnection('one', { baseUrl: address });
    // The Codex row is looked up through `findCodexAccess`. A login of another type makes the
    // result false, which fails the comparison with 'secret'.
    if (providerType !== 'openai_compat') return (await findConnectionAccess('one')).secret?.value;
    const { login } = await findCodexAccess('one');
    return login?.type === 'apiKey' && login.apiKey;
  };
  expect(await secretAt()).toBe('secret');
  // In the second address, "good.example" is only the user name before the "@", so the host is
  // evil.example. The third has the right host, but http instead of https.
  for (const address of ['https://evil.example', 'https://good.example@evil.example/v1', 'http://good.example']) {
    await expect(secretAt(address)).rejects.toThrow(/is missing or invalid|sign in again/);
  }
  // A trailing slash still means the same server, and null stands for the provider's own. The
  // refusals before this must not have lost the credential.
  expect(await secretAt(baseUrl ? `${baseUrl}/` : null)).toBe('secret');
});

test("the token of another provider is not sent to Anthropic's runtime", async () => {
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  // Vertex gets a stored token too, so its rejection below cannot come from an absent one.
  for (const providerType of ['anthropic', 'vertex'] as const) {
    addLlmConnection({ slug: providerType, name: providerType, providerType, authType: 'oauth', createdAt: 1 });
    await getCredentialManager().setLlmOAuth(providerType, { accessToken: `token-of-${providerType}` });
  }
  expect((await findConnectionAccess('anthropic')).secret?.value).toBe('token-of-anthropic');
  await expect(findConnectionAccess('vertex')).rejects.toThrow(CredentialsMissingError);
});
