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

// These functions need only a connection's record. The pages import this module too, so it must not use Node functions.

export function isValidProviderAuthCombination(providerType: LlmProviderType, authType: LlmAuthType): boolean {
  return findProvider(providerType)?.authTypes.includes(authType) ?? false;
}

/** Returns the agent runtime for connections of this provider. */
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

/** Whether the user enters the address of the endpoint. */
export function isCompatProvider(providerType: LlmProviderType): boolean {
  return findProvider(providerType)?.endpoint === 'custom';
}

/**
 * Whether the connection uses Anthropic's API directly. False for cloud providers of the same models, because they sign
 * requests in other ways.
 */
export function hasAnthropicApi(providerType: LlmProviderType): boolean {
  return isAnthropicProvider(providerType) && findProvider(providerType)?.endpoint !== 'cloud';
}

type CredentialStorageType = 'api_key' | 'oauth_token' | 'iam_credentials' | 'service_account';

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

/** How the connection's secret is stored. Null if it has no stored secret. */
export function authTypeToCredentialStorageType(authType: LlmAuthType): CredentialStorageType | null {
  return CREDENTIAL_STORAGE_TYPES[authType];
}

/** Like `authTypeToCredentialStorageType`, but returns null for a secret that consists of several texts. */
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

/** Returns the models of a new connection, as a copy that the caller may change. */
export function getDefaultModelsForConnection(providerType: LlmProviderType): ConnectionModel[] {
  const { models } = findProvider(providerType) ?? PROVIDERS.anthropic;
  return models.map((model) => structuredClone(model));
}

export function getDefaultModelForConnection(providerType: LlmProviderType): string {
  return getModelId(getDefaultModelsForConnection(providerType)[0] ?? DEFAULT_MODEL);
}

/**
 * Creates a connection from the template with this slug. Further connections of the same kind get a number at the end
 * of the slug and of the name, such as "codex-2".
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

/** Returns the connection's small model, which is used for titles and side questions. */
export function getMiniModel(connection: LlmConnection): string | undefined {
  const models = connection.models ?? [];
  // Excludes "gemini", which contains "mini" but does not mean a small model.
  const keyword = isAnthropicProvider(connection.providerType) ? /haiku/i : /(?<!ge)mini/i;
  const small = models.find((model) => keyword.test(searchText(model))) ?? models.at(-1);
  return small && getModelId(small);
}

export const getSummarizationModel = getMiniModel;

/**
 * Returns the slug of the connection that a session uses: its own, the workspace's, or the global default. That
 * connection may no longer exist.
 */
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

/** Creates a connection's slug from its name. */
export { toSlug as generateSlug };

export function isValidSlug(slug: string): boolean {
  return /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/.test(slug);
}

function searchText(model: ConnectionModel): string {
  return typeof model === 'string' ? model : [model.id, model.name, model.shortName].join(' ');
}
