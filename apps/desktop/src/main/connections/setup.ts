import type { LlmConnection } from '@zorva-agent/core';
import { storeOAuthTokens } from '@zorva-agent/shared/auth-state';
import {
  addLlmConnection,
  createBuiltInConnection,
  findProvider,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  getLlmConnection,
  getModelId,
  isCompatProvider,
  updateLlmConnection,
} from '@zorva-agent/shared/config';
import { getCredentialManager, originOfConnection } from '@zorva-agent/shared/credentials';
import { createLogger } from '@zorva-agent/shared/utils';
import type { LlmConnectionSetup } from '../../shared/records.ts';
import { discoverModels } from './model-discovery.ts';
import { followMovedConnection } from './workspace-models.ts';

const log = createLogger('ipc');

/**
 * Stores the connection that the user has set up, and its key or token. Changes the stored connection with the same
 * slug, or creates one. The first connection becomes the default one.
 */
export async function setUpConnection(setup: LlmConnectionSetup): Promise<void> {
  const { slug, credential, baseUrl, defaultModel, models } = setup;
  const before = getLlmConnection(slug) ?? createBuiltInConnection(slug, Boolean(baseUrl));
  if (!before) {
    throw new Error(
      `Unknown built-in connection slug: ${slug}. Custom connections should be created through settings.`,
    );
  }
  const connection = withDefaultModel(
    {
      ...(baseUrl === undefined ? before : withAddress(before, baseUrl)),
      ...(defaultModel !== undefined && { defaultModel }),
      ...(models !== undefined && { models }),
    },
    baseUrl === null || baseUrl === '' || models !== undefined,
  );
  await saveConnection(connection);
  const credentials = getCredentialManager();
  if (credential && connection.authType === 'oauth') await storeOAuthTokens(slug, { accessToken: credential });
  else if (credential) await credentials.setLlmApiKey(slug, credential);
  await credentials.bindToServer(connection);
  if (connection.providerType !== 'copilot' || (await credentials.getLlmOAuth(slug))) await discoverModels(slug);
}

/**
 * Stores a connection. If its address now leads to another server, deletes the stored key, because the user has given
 * the key only for the old server.
 */
export async function saveConnection(connection: LlmConnection): Promise<void> {
  const { slug, baseUrl } = connection;
  const stored = getLlmConnection(slug);
  const keepsAddress = stored && (baseUrl === undefined || (baseUrl || null) === (stored.baseUrl || null));
  const keepsServer = keepsAddress || (stored && originOfConnection(stored) === originOfConnection(connection));
  // Deletes the key before storing the new address. So the new server never gets the old key, even if one of the steps
  // fails.
  if (!keepsServer) await getCredentialManager().delete({ type: 'llm_api_key', connectionSlug: slug });
  if (stored) {
    if (!updateLlmConnection(slug, connection)) throw new Error('Failed to update connection');
  } else if (!addLlmConnection(connection)) {
    throw new Error(getLlmConnection(slug) ? 'Connection with this slug already exists' : 'No config found');
  }
  if (stored && !keepsAddress) followMovedConnection(slug);
  log.info(`LLM connection saved: ${slug}`);
}

/**
 * Changes the address of a connection, and its type to match: `openai` is the provider itself, and `openai_compat` is
 * another server with the same API. The type of a subscription does not change.
 */
function withAddress(connection: LlmConnection, baseUrl: string | null): LlmConnection {
  const { providerType, authType } = connection;
  const family = findProvider(providerType)?.runtime;
  if (!family || family === 'copilot' || authType === 'oauth') return { ...connection, baseUrl: baseUrl || null };
  if (baseUrl) return { ...connection, baseUrl, providerType: `${family}_compat`, authType: 'api_key_with_endpoint' };
  return {
    ...connection,
    baseUrl: null,
    providerType: family,
    authType: 'api_key',
    models: getDefaultModelsForConnection(family),
    defaultModel: getDefaultModelForConnection(family),
  };
}

/**
 * Chooses the first model of a new list as the default model if the connection has none. Fails if the default model is
 * not in the new list.
 */
function withDefaultModel(connection: LlmConnection, isListNew: boolean): LlmConnection {
  const ids = isListNew ? (connection.models ?? []).map(getModelId) : [];
  const defaultModel = connection.defaultModel || ids[0] || null;
  if (defaultModel && ids.length > 0 && !ids.includes(defaultModel)) {
    throw new Error(`Default model "${defaultModel}" is not in the provided model list.`);
  }
  if (!defaultModel && isCompatProvider(connection.providerType)) {
    throw new Error('Default model is required for compatible endpoints.');
  }
  return { ...connection, defaultModel };
}
