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

/** Makes a connection from a template or changes a stored one, and keeps its secret. The first one becomes the default. */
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

/** Adds it, or changes the one of that slug. A key was given for one server, and never goes to another. */
export async function saveConnection(connection: LlmConnection): Promise<void> {
  const { slug, baseUrl } = connection;
  const stored = getLlmConnection(slug);
  const keepsAddress = stored && (baseUrl === undefined || (baseUrl || null) === (stored.baseUrl || null));
  const keepsServer = keepsAddress || (stored && originOfConnection(stored) === originOfConnection(connection));
  // First: whatever fails afterwards, the old key and the new address are not stored together.
  if (!keepsServer) await getCredentialManager().delete({ type: 'llm_api_key', connectionSlug: slug });
  if (stored) {
    if (!updateLlmConnection(slug, connection)) throw new Error('Failed to update connection');
  } else if (!addLlmConnection(connection)) {
    throw new Error(getLlmConnection(slug) ? 'Connection with this slug already exists' : 'No config found');
  }
  if (stored && !keepsAddress) followMovedConnection(slug);
  log.info(`LLM connection saved: ${slug}`);
}

/** The address decides whether a key is the provider's own or an endpoint's. A subscription stays what it is. */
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

/** A new list has the default model in it; without one, its first is taken. */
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
