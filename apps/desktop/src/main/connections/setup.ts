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
 * Creates a connection from a template or changes a stored one, and stores its secret. The first connection becomes the
 * default.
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
 * Adds a connection, or changes the stored one with its slug. A new server does not get the stored key, because the key
 * was given for the old one.
 */
export async function saveConnection(connection: LlmConnection): Promise<void> {
  const { slug, baseUrl } = connection;
  const stored = getLlmConnection(slug);
  const keepsAddress = stored && (baseUrl === undefined || (baseUrl || null) === (stored.baseUrl || null));
  const keepsServer = keepsAddress || (stored && originOfConnection(stored) === originOfConnection(connection));
  // The key is deleted first. So even after a failure, the old key is never stored together with the new address.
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
 * Changes the address of a connection, and with it the type: a connection with an address is a compatible endpoint, and
 * one without an address belongs to the provider itself. A subscription keeps its type.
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
 * If the connection has no default model, the first model of a new list becomes the default. Fails if the default model
 * is not in a new list.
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
