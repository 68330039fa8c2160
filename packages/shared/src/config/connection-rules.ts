import type {
  AgentProvider,
  ConnectionModel,
  LlmAuthType,
  LlmConnection,
  LlmConnectionWithStatus,
  LlmProviderType,
} from '@zorva-agent/core';
import { toSlug } from '../utils/slugs.ts';
import { DEFAULT_MODEL } from './models.ts';
import { findProvider, PROVIDER_TYPES, PROVIDERS } from './providers.ts';

// What follows from a connection's record alone. Used by pages too.

export function isValidProviderAuthCombination(providerType: LlmProviderType, authType: LlmAuthType): boolean {
  return findProvider(providerType)?.authTypes.includes(authType) ?? false;
}

/** The provider whose agent runtime is used for the connection. */
export function providerTypeToAgentProvider(providerType: LlmProviderType): AgentProvider {
  return findProvider(providerType)?.runtime ?? 'anthropic';
}

export function isAnthropicProvider(providerType: LlmProviderType): boolean {
  return findProvider(providerType)?.runtime === 'anthropic';
}

export function isOpenAIProvider(providerType: LlmProviderType): boolean {
  return findProvider(providerType)?.runtime === 'openai';
}

export function isCopilotProvider(providerType: LlmProviderType): boolean {
  return findProvider(providerType)?.runtime === 'copilot';
}

/** Whether the connection leads to an endpoint of the user's choice. */
export function isCompatProvider(providerType: LlmProviderType): boolean {
  return findProvider(providerType)?.endpoint === 'custom';
}

/** Whether the connection speaks Anthropic's API. The clouds that have its models sign requests in their own ways. */
export function hasAnthropicApi(providerType: LlmProviderType): boolean {
  return isAnthropicProvider(providerType) && findProvider(providerType)?.endpoint !== 'cloud';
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
export function getModelsForProviderType(providerType: LlmProviderType): readonly ConnectionModel[] {
  return isCompatProvider(providerType) ? [] : getDefaultModelsForConnection(providerType);
}

/** The models that a new connection starts with. A copy, which the caller may change. */
export function getDefaultModelsForConnection(providerType: LlmProviderType): ConnectionModel[] {
  const { models } = findProvider(providerType) ?? PROVIDERS.anthropic;
  return models.map((model) => structuredClone(model));
}

export function getDefaultModelForConnection(providerType: LlmProviderType): string {
  return getModelId(getDefaultModelsForConnection(providerType)[0] ?? DEFAULT_MODEL);
}

/**
 * A new connection from the template of that slug. Further ones of the same kind have a number after the template's slug,
 * and after its name.
 */
export function createBuiltInConnection(slug: string, hasEndpoint: boolean): LlmConnection | null {
  const [, kind, number] = /^(.*?)(?:-(\d+))?$/.exec(slug) ?? [];
  const templates = PROVIDER_TYPES.flatMap((providerType) =>
    (findProvider(providerType)?.templates ?? []).map((template) => ({ ...template, providerType })),
  ).filter((template) => template.slug === kind);
  const template = templates.find(({ providerType }) => isCompatProvider(providerType) === hasEndpoint) ?? templates[0];
  if (!template) return null;
  const { name, providerType } = template;
  return {
    ...template,
    slug,
    name: number ? `${name} ${number}` : name,
    models: getDefaultModelsForConnection(providerType),
    defaultModel: getDefaultModelForConnection(providerType),
    createdAt: Date.now(),
  };
}

export function getModelId(model: ConnectionModel): string {
  return typeof model === 'string' ? model : model.id;
}

/** The connection's small model, for titles and side questions. */
export function getMiniModel(connection: LlmConnection): string | undefined {
  const models = connection.models ?? [];
  // "Gemini" contains "mini", and is not a small model for that.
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
