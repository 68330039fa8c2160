import type { LlmConnection, LlmProviderType } from '@zorva-agent/core';
import { storeOAuthTokens } from '@zorva-agent/shared/auth-state';
import {
  addLlmConnection,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  getLlmConnection,
  getModelId,
  isAnthropicProvider,
  isCompatProvider,
  isOpenAIProvider,
  updateLlmConnection,
} from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { createLogger } from '@zorva-agent/shared/utils';
import type { LlmConnectionSetup } from '../../shared/records.ts';
import { discoverModels } from './model-discovery.ts';
import { followMovedConnection } from './workspace-models.ts';

const log = createLogger('ipc');

type Template = Pick<LlmConnection, 'name' | 'providerType' | 'authType'>;

/** By slug. The second is for an address of the user's own. */
const BUILT_IN_CONNECTION_TEMPLATES = new Map<string, [usual: Template, withEndpoint?: Template]>([
  [
    'anthropic-api',
    [
      { name: 'Anthropic (API Key)', providerType: 'anthropic', authType: 'api_key' },
      { name: 'Custom Anthropic-Compatible', providerType: 'anthropic_compat', authType: 'api_key_with_endpoint' },
    ],
  ],
  ['claude-max', [{ name: 'Claude Max', providerType: 'anthropic', authType: 'oauth' }]],
  ['codex', [{ name: 'Codex (ChatGPT Plus)', providerType: 'openai', authType: 'oauth' }]],
  [
    'codex-api',
    [
      { name: 'Codex (OpenAI API Key)', providerType: 'openai', authType: 'api_key' },
      { name: 'Codex (Custom Endpoint)', providerType: 'openai_compat', authType: 'api_key_with_endpoint' },
    ],
  ],
  ['copilot', [{ name: 'GitHub Copilot', providerType: 'copilot', authType: 'oauth' }]],
]);

/** Makes a connection from a template or changes a stored one, and keeps its secret. The first one becomes the default. */
export async function setUpConnection(setup: LlmConnectionSetup): Promise<void> {
  const { slug, credential, baseUrl, defaultModel, models } = setup;
  const before = getLlmConnection(slug) ?? createBuiltInConnection(slug, baseUrl);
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
  if (connection.providerType !== 'copilot' || (await credentials.getLlmOAuth(slug))) await discoverModels(slug);
}

/** Adds it, or changes the one of that slug. A key was given for one address, and never goes to another. */
export async function saveConnection(connection: LlmConnection): Promise<void> {
  const { slug, baseUrl } = connection;
  const stored = getLlmConnection(slug);
  const keepsAddress = stored && (baseUrl === undefined || (baseUrl || null) === (stored.baseUrl || null));
  // First: whatever fails afterwards, the old key and the new address are not stored together.
  if (!keepsAddress) await getCredentialManager().delete({ type: 'llm_api_key', connectionSlug: slug });
  if (stored) {
    if (!updateLlmConnection(slug, connection)) throw new Error('Failed to update connection');
  } else if (!addLlmConnection(connection)) {
    throw new Error(getLlmConnection(slug) ? 'Connection with this slug already exists' : 'No config found');
  }
  if (stored && !keepsAddress) followMovedConnection(slug);
  log.info(`LLM connection saved: ${slug}`);
}

/** Further connections of one kind have a number after the template's slug, and after its name. */
function createBuiltInConnection(slug: string, baseUrl?: string | null): LlmConnection {
  const [, kind = '', number] = /^(.*?)(?:-(\d+))?$/.exec(slug) ?? [];
  const templates = BUILT_IN_CONNECTION_TEMPLATES.get(kind);
  if (!templates) {
    throw new Error(
      `Unknown built-in connection slug: ${slug}. Custom connections should be created through settings.`,
    );
  }
  const [usual, withEndpoint = usual] = templates;
  const template = baseUrl ? withEndpoint : usual;
  const name = number ? `${template.name} ${number}` : template.name;
  return { slug, ...template, name, ...modelsOf(template.providerType), createdAt: Date.now() };
}

/** The address decides whether a key is the provider's own or an endpoint's. A subscription stays what it is. */
function withAddress(connection: LlmConnection, baseUrl: string | null): LlmConnection {
  const { providerType, authType } = connection;
  const family = isAnthropicProvider(providerType) ? 'anthropic' : isOpenAIProvider(providerType) ? 'openai' : null;
  if (!family || authType === 'oauth') return { ...connection, baseUrl: baseUrl || null };
  return baseUrl
    ? { ...connection, baseUrl, providerType: `${family}_compat`, authType: 'api_key_with_endpoint' }
    : { ...connection, baseUrl: null, providerType: family, authType: 'api_key', ...modelsOf(family) };
}

function modelsOf(providerType: LlmProviderType): Pick<LlmConnection, 'models' | 'defaultModel'> {
  return {
    models: getDefaultModelsForConnection(providerType),
    defaultModel: getDefaultModelForConnection(providerType),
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
