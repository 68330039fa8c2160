import type {
  ConnectionModel,
  LlmAuthType,
  LlmConnection,
  LlmConnectionWithStatus,
  LlmProviderType,
  ModelDefinition,
} from '@zorva-agent/core';
import { toSlug } from '../utils/slugs.ts';
import { ANTHROPIC_MODELS, COPILOT_MODELS, DEFAULT_MODEL, OPENAI_MODELS } from './models.ts';

// What follows from a connection's record alone. Used by pages too.

const ALLOWED_AUTH_TYPES = new Map<LlmProviderType, LlmAuthType[]>([
  ['anthropic', ['api_key', 'oauth']],
  ['anthropic_compat', ['api_key_with_endpoint']],
  ['openai', ['api_key', 'oauth']],
  ['openai_compat', ['api_key_with_endpoint', 'none']],
  ['bedrock', ['bearer_token', 'iam_credentials', 'environment']],
  ['vertex', ['oauth', 'service_account_file', 'environment']],
  ['copilot', ['oauth']],
]);

export function isValidProviderAuthCombination(providerType: LlmProviderType, authType: LlmAuthType): boolean {
  return ALLOWED_AUTH_TYPES.get(providerType)?.includes(authType) ?? false;
}

export function isAnthropicProvider(providerType: LlmProviderType): boolean {
  return ['anthropic', 'anthropic_compat', 'bedrock', 'vertex'].includes(providerType);
}

export function isOpenAIProvider(providerType: LlmProviderType): boolean {
  return ['openai', 'openai_compat'].includes(providerType);
}

export function isCopilotProvider(providerType: LlmProviderType): boolean {
  return providerType === 'copilot';
}

/** Whether the connection leads to an endpoint of the user's choice. */
export function isCompatProvider(providerType: LlmProviderType): boolean {
  return ['anthropic_compat', 'openai_compat'].includes(providerType);
}

export type CredentialStorageType = 'api_key' | 'oauth_token' | 'iam_credentials' | 'service_account';

const CREDENTIAL_STORAGE_TYPES: Record<LlmAuthType, CredentialStorageType | null> = {
  api_key: 'api_key',
  api_key_with_endpoint: 'api_key',
  bearer_token: 'api_key',
  oauth: 'oauth_token',
  iam_credentials: 'iam_credentials',
  service_account_file: 'service_account',
  environment: null,
  none: null,
};

/** How the connection's secret is stored; null when it has none. */
export function authTypeToCredentialStorageType(authType: LlmAuthType): CredentialStorageType | null {
  return CREDENTIAL_STORAGE_TYPES[authType];
}

/** The same for a secret that is a single text. */
export function authTypeToCredentialType(authType: LlmAuthType): 'api_key' | 'oauth_token' | null {
  const type = authTypeToCredentialStorageType(authType);
  return type === 'api_key' || type === 'oauth_token' ? type : null;
}

export function authTypeRequiresEndpoint(authType: LlmAuthType): boolean {
  return authType === 'api_key_with_endpoint';
}

export function authTypeIsOAuth(authType: LlmAuthType): boolean {
  return authType === 'oauth';
}

/** The models to offer for a connection that has no list of its own. */
export function getModelsForProviderType(providerType: LlmProviderType): readonly Readonly<ModelDefinition>[] {
  if (isCompatProvider(providerType)) return [];
  if (isCopilotProvider(providerType)) return COPILOT_MODELS;
  return isOpenAIProvider(providerType) ? OPENAI_MODELS : ANTHROPIC_MODELS;
}

/** The list that a new connection starts with, its own to change. */
export function getDefaultModelsForConnection(providerType: LlmProviderType): ConnectionModel[] {
  if (providerType === 'anthropic_compat')
    return ['anthropic/claude-opus-4.6', 'anthropic/claude-sonnet-4.5', 'anthropic/claude-haiku-4.5'];
  if (providerType === 'openai_compat') return ['openai/gpt-5.2-codex', 'openai/gpt-5.1-codex-mini'];
  return getModelsForProviderType(providerType).map((model) => ({ ...model }));
}

export function getDefaultModelForConnection(providerType: LlmProviderType): string {
  return getModelId(getDefaultModelsForConnection(providerType)[0] ?? DEFAULT_MODEL);
}

export function getModelId(model: ConnectionModel): string {
  return typeof model === 'string' ? model : model.id;
}

/** The connection's small model, for titles and side questions. */
export function getMiniModel(connection: LlmConnection): string | undefined {
  const models = connection.models ?? [];
  // A Gemini is not small for its name.
  const keyword = isAnthropicProvider(connection.providerType) ? /haiku/i : /(?<!ge)mini/i;
  const small = models.find((model) => keyword.test(searchText(model))) ?? models.at(-1);
  return small && getModelId(small);
}

export const getSummarizationModel = getMiniModel;

/** The connection that a session uses: its own, the workspace's, or the global default. It may no longer exist. */
export function resolveEffectiveConnectionSlug(
  sessionConnection: string | null | undefined,
  workspaceDefault: string | null | undefined,
  connections: readonly LlmConnectionWithStatus[],
): string | undefined {
  const globalDefault = connections.find(({ isDefault }) => isDefault) ?? connections[0];
  return sessionConnection ?? workspaceDefault ?? globalDefault?.slug;
}

/** Whether the session's own connection was deleted. */
export function isSessionConnectionUnavailable(
  sessionConnection: string | null | undefined,
  connections: readonly LlmConnection[],
): boolean {
  return Boolean(sessionConnection) && !connections.some(({ slug }) => slug === sessionConnection);
}

/** Makes a connection's slug of its name. */
export { toSlug as generateSlug };

export function isValidSlug(slug: string): boolean {
  return /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/.test(slug);
}

function searchText(model: ConnectionModel): string {
  return typeof model === 'string' ? model : [model.id, model.name, model.shortName].join(' ');
}
