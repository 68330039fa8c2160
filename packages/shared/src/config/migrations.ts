import type { LlmConnection, StoredConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { getCredentialManager } from '../credentials/index.ts';
import { createLogger } from '../utils/index.ts';
import {
  createBuiltInConnection,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  getModelId,
  isOpenAIProvider,
} from './connection-rules.ts';
import { ensureDefaultLlmConnection, getLlmConnection, getLlmConnections, getOfferedModels } from './connections.ts';
import { ANTHROPIC_MODELS, getModelProvider, isCodexModel } from './models.ts';
import { loadStoredConfig, saveConfig } from './stored-config.ts';
import { changeWorkspaceDefaults } from './workspace-defaults.ts';

const log = createLogger('config');

// These functions run at every start, in this order. They convert what older versions wrote, and change nothing else.

const text = z.string().catch('');

/** The settings of older versions, which had only one connection. */
const olderSettingsSchema = z.object({
  authType: text,
  anthropicBaseUrl: text,
  /** The model to use at `anthropicBaseUrl`. */
  customModel: text,
  model: text,
  modelDefaults: z.object({ anthropic: text, openai: text }).catch({ anthropic: '', openai: '' }),
});

type OlderSettings = z.infer<typeof olderSettingsSchema>;

export function migrateLegacyLlmConnectionsConfig(): void {
  const config = loadStoredConfig();
  if (!config) return;
  const before = JSON.stringify(config);
  const older = olderSettingsSchema.parse(config);
  for (const key in olderSettingsSchema.shape) Reflect.deleteProperty(config, key);

  const connections = (config.llmConnections ??= makeConnections(older));
  ensureDefaultLlmConnection(config);
  connections.forEach(migrateLlmConnection);
  backfillAllConnectionModels(connections);
  migrateModelDefaultsToConnections(config, older);
  connections.forEach(offerOpus46);
  if (JSON.stringify(config) !== before) saveConfig(config);
}

/**
 * Replaces default connections that no longer exist. The first connection becomes the new global default. A workspace
 * whose default is missing uses the global default.
 */
export function migrateOrphanedDefaultConnections(): void {
  const config = loadStoredConfig();
  if (!config?.llmConnections?.length) return;
  if (ensureDefaultLlmConnection(config)) saveConfig(config);
  const slugs = new Set(config.llmConnections.map(({ slug }) => slug));
  changeWorkspaceDefaults(
    (defaults) =>
      defaults.defaultLlmConnection === undefined || slugs.has(defaults.defaultLlmConnection)
        ? defaults
        : { ...defaults, defaultLlmConnection: undefined },
    'Failed to clean up workspace default connection references:',
  );
}

/** Older versions had only one connection. Moves its credentials to the connection that replaces it. */
export async function migrateLegacyCredentials(): Promise<void> {
  const credentials = getCredentialManager();

  const claude = await credentials.getClaudeOAuthCredentials();
  if (claude && getLlmConnection('claude-max') && !(await credentials.getLlmOAuth('claude-max'))) {
    const { accessToken, refreshToken, expiresAt } = claude;
    await credentials.setLlmOAuth('claude-max', { accessToken, refreshToken, expiresAt });
    log.debug('Migrated legacy Claude OAuth to llm_oauth::claude-max');
    await deleteGlobalCredential('claude_oauth');
  }

  const apiKey = await credentials.getApiKey();
  if (apiKey && getLlmConnection('anthropic-api') && !(await credentials.getLlmApiKey('anthropic-api'))) {
    await credentials.setLlmApiKey('anthropic-api', apiKey);
    log.debug('Migrated legacy Anthropic API key to llm_api_key::anthropic-api');
    await deleteGlobalCredential('anthropic_api_key');
  }
}

/**
 * Stores for each key the server that its connection uses now, so that the key is never sent to another server. Earlier
 * versions did not store the server.
 */
export async function bindConnectionCredentials(): Promise<void> {
  try {
    for (const connection of getLlmConnections()) await getCredentialManager().bindToServer(connection);
  } catch (error) {
    // The application works without the binding, and the next start tries again.
    log.error('Cannot note the servers of the stored keys:', error);
  }
}

async function deleteGlobalCredential(type: 'claude_oauth' | 'anthropic_api_key'): Promise<void> {
  try {
    await getCredentialManager().delete({ type });
    log.debug(`Deleted legacy ${type}::global credential`);
  } catch (error) {
    log.debug(`Failed to delete legacy ${type}::global:`, error);
  }
}

/** The template for each `authType` of the older versions. */
const TEMPLATE_SLUGS = new Map([
  ['oauth_token', 'claude-max'],
  ['api_key', 'anthropic-api'],
  ['codex_oauth', 'codex'],
  ['codex_api_key', 'codex-api'],
]);

/** Creates the connection that the older settings describe. Returns an empty list if they describe none. */
function makeConnections({ authType, anthropicBaseUrl, customModel }: OlderSettings): LlmConnection[] {
  if (authType === 'codex_api_key' && !anthropicBaseUrl) {
    log.warn(
      'Legacy migration created invalid provider/auth combination: providerType=openai_compat, ' +
        'authType=api_key (slug: codex-api). Skipping migration for this connection.',
    );
    return [];
  }
  const template = createBuiltInConnection(TEMPLATE_SLUGS.get(authType) ?? '', anthropicBaseUrl !== '');
  if (!template) return [];
  const connection = { ...template, baseUrl: anthropicBaseUrl || undefined, defaultModel: customModel };
  if (anthropicBaseUrl && customModel) chooseModel(connection, customModel);
  return [connection];
}

const PROVIDER_TYPES = { anthropic: 'anthropic', openai: 'openai', 'openai-compat': 'openai_compat' } as const;

/** Sets `providerType` for connections of versions that stored the provider in `type`. */
function migrateLlmConnection(connection: LlmConnection): void {
  const { providerType, type, authType, baseUrl } = connection;
  if (providerType || !type) return;
  connection.providerType = PROVIDER_TYPES[type];
  if (isOpenAIProvider(connection.providerType) && authType === 'api_key' && baseUrl) {
    connection.providerType = 'openai_compat';
    connection.authType = 'api_key_with_endpoint';
  }
}

/** Fills in missing models, and makes sure that the default model is one of the connection's models. */
function backfillAllConnectionModels(connections: LlmConnection[]): void {
  for (const connection of connections) {
    const { providerType, models, defaultModel } = connection;
    if ((models ?? []).length === 0) connection.models = getDefaultModelsForConnection(providerType);
    const ids = getOfferedModels(connection).map(getModelId);
    const wanted = defaultModel || getDefaultModelForConnection(providerType);
    connection.defaultModel = ids.includes(wanted) ? wanted : (ids[0] ?? wanted);
  }
}

/**
 * Versions with only one connection stored one chosen model for each provider. Makes this model the default of the
 * connection that uses the provider now.
 */
function migrateModelDefaultsToConnections(
  { llmConnections = [], defaultLlmConnection }: StoredConfig,
  older: OlderSettings,
): void {
  const { anthropicBaseUrl, customModel, model } = older;
  const chosen = { ...older.modelDefaults };
  // If a custom address was set, older versions used `customModel` and ignored `model`.
  if (model && !(anthropicBaseUrl && customModel)) {
    const isOpenAI = getModelProvider(model) === 'openai' || isCodexModel(model);
    chosen[isOpenAI ? 'openai' : 'anthropic'] = model;
  }
  for (const family of ['anthropic', 'openai'] as const) {
    const candidates = llmConnections.filter(({ providerType }) => [family, `${family}_compat`].includes(providerType));
    const connection = candidates.find(({ slug }) => slug === defaultLlmConnection) ?? candidates[0];
    if (connection && chosen[family]) chooseModel(connection, chosen[family]);
  }
}

/** Makes the model the connection's default, and adds it to the connection's models if it is missing. */
function chooseModel(connection: LlmConnection, id: string): void {
  const models = getOfferedModels(connection);
  if (!models.some((model) => getModelId(model) === id)) connection.models = [...models, id];
  connection.defaultModel = id;
}

const OPUS_45 = 'claude-opus-4-5-20251101';
const OPUS_46 = 'claude-opus-4-6';

/** Adds Opus 4.6 to lists that contain only Opus 4.5. The chosen model does not change. */
function offerOpus46(connection: LlmConnection): void {
  if (connection.providerType !== 'anthropic') return;
  const models = getOfferedModels(connection);
  const ids = models.map(getModelId);
  const position = ids.indexOf(OPUS_45);
  if (position === -1 || ids.includes(OPUS_46)) return;
  const opus46 = ANTHROPIC_MODELS.find(({ id }) => id === OPUS_46);
  connection.models = models.toSpliced(position, 0, opus46 && typeof models[position] === 'object' ? opus46 : OPUS_46);
}
