/*
 * Checks how connections and stored credentials become a billing state, and how that state becomes
 * the list of what setup still needs. A test adds connections to the config, stores credentials
 * under the slug `one`, and passes the result of `getAuthState` to `getSetupNeeds`. Config and
 * credential store are shared by the tests, so both are reset before each one.
 */
import type { AuthState, LlmConnection, SetupNeeds } from '@zorva-agent/core';
import { beforeEach, expect, test } from 'vitest';
import { addLlmConnection, saveConfig } from '../config/index.ts';
import { getCredentialManager } from '../credentials/index.ts';
import { getAuthState, getSetupNeeds } from './index.ts';

const credentials = getCredentialManager();

beforeEach(async () => {
  await credentials.clearAll();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
});

/**
 * In each of these results exactly one flag is true. `noBilling` means that the billing type is
 * null and nothing can sign in, which does not have to mean that no connection exists.
 */
const noBilling: SetupNeeds = { needsBillingConfig: true, needsCredentials: false, isFullyConfigured: false };
const noCredentials: SetupNeeds = { needsBillingConfig: false, needsCredentials: true, isFullyConfigured: false };
const ready: SetupNeeds = { needsBillingConfig: false, needsCredentials: false, isFullyConfigured: true };

const storeKey = () => credentials.setLlmApiKey('one', 'key');
const signIn = () => credentials.setLlmOAuth('one', { accessToken: 'a' });
const storeAccessKeys = () => credentials.setLlmIamCredentials('one', { accessKeyId: 'a', secretAccessKey: 's' });

// The rows "no key" and "no sign-in" store the other kind of credential, so they fail if any
// stored credential counts for any `authType`. An access token alone is enough for the Anthropic
// row but only "half a sign-in" for OpenAI. Without access keys the IAM row expects `noBilling`,
// because its billing type is null and `needsCredentials` requires a type.
test.each<[string, Partial<LlmConnection>, (() => Promise<void>) | null, AuthState['billing']['type'], SetupNeeds]>([
  ['its key', { authType: 'api_key' }, storeKey, 'api_key', ready],
  ['no key', { authType: 'api_key' }, signIn, 'api_key', noCredentials],
  [
    'an endpoint that may want no key',
    { providerType: 'anthropic_compat', authType: 'api_key_with_endpoint', baseUrl: 'http://localhost:1' },
    null,
    'api_key',
    ready,
  ],
  ['a sign-in', { authType: 'oauth' }, signIn, 'oauth_token', ready],
  ['no sign-in', { authType: 'oauth' }, storeKey, 'oauth_token', noCredentials],
  ['half a sign-in', { providerType: 'openai', authType: 'oauth' }, signIn, 'oauth_token', noCredentials],
  ['no need to sign in', { providerType: 'openai_compat', authType: 'none' }, null, null, ready],
  ['its sign-in in the environment', { providerType: 'bedrock', authType: 'environment' }, null, null, ready],
  ['stored access keys', { providerType: 'bedrock', authType: 'iam_credentials' }, storeAccessKeys, null, ready],
  ['no access keys', { providerType: 'bedrock', authType: 'iam_credentials' }, null, null, noBilling],
])('a default connection with %s', async (_, connection, arrange, type, needs) => {
  // The row's fields are spread last, so they replace these defaults.
  addLlmConnection({
    slug: 'one',
    name: 'One',
    providerType: 'anthropic',
    authType: 'oauth',
    createdAt: 1,
    ...connection,
  });
  await arrange?.();
  const state = await getAuthState();
  expect(state.billing.type).toBe(type);
  expect(getSetupNeeds(state)).toEqual(needs);
});

test('a second connection with credentials is enough if the default one has none', async () => {
  const key = { name: 'A', providerType: 'anthropic', authType: 'api_key', createdAt: 1 } as const;
  // `lost` never gets a credential, and `storeKey` writes to `one`. The search therefore has to go
  // past the default connection to find one that can sign in.
  addLlmConnection({ ...key, slug: 'lost' });
  addLlmConnection({ ...key, slug: 'one' });
  expect(getSetupNeeds(await getAuthState())).toEqual(noCredentials);
  await storeKey();
  expect(getSetupNeeds(await getAuthState())).toEqual(ready);
});

test('without a connection, only the workspace is set up', async () => {
  const workspace = { id: 'w', name: 'W', rootPath: '/w', createdAt: 1 };
  expect((await getAuthState()).workspace).toEqual({ hasWorkspace: false, active: null });
  saveConfig({ workspaces: [workspace], activeWorkspaceId: 'w', activeSessionId: null });
  const state = await getAuthState();
  expect(state).toEqual({
    billing: { type: null, hasCredentials: false },
    workspace: { hasWorkspace: true, active: expect.objectContaining({ id: 'w' }) },
  });
  expect(getSetupNeeds(state)).toEqual(noBilling);
});
