import { expect, test } from 'vitest';
import { addLlmConnection, saveConfig } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { CredentialsMissingError, findConnectionAccess } from './connection-access.ts';

test("the token of another provider does not go to Anthropic's runtime", async () => {
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  for (const providerType of ['anthropic', 'vertex'] as const) {
    addLlmConnection({ slug: providerType, name: providerType, providerType, authType: 'oauth', createdAt: 1 });
    await getCredentialManager().setLlmOAuth(providerType, { accessToken: `token-of-${providerType}` });
  }
  expect((await findConnectionAccess('anthropic')).secret?.value).toBe('token-of-anthropic');
  await expect(findConnectionAccess('vertex')).rejects.toThrow(CredentialsMissingError);
});
