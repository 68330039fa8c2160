import type { LlmConnection, LlmConnectionWithStatus } from '@zorva-agent/core';
import { THINKING_LEVELS } from '@zorva-agent/shared/agent/thinking-levels';
import { getModelId, getModelsForProviderType } from '@zorva-agent/shared/config/connection-rules';
import { titleOf } from '@/components/input/toolbar/model-choices.ts';
import type { SettingsMenuSelectOption } from '@/components/settings/option-list.tsx';

interface Provider {
  name: string;
  /** Its name for those who sign in. */
  subscription?: string;
  /** Where a connection without an address of its own leads. */
  host?: string;
  rank?: number;
}

const PROVIDERS = new Map<string, Provider>([
  ['anthropic', { name: 'Anthropic API', subscription: 'Anthropic Subscription', host: 'api.anthropic.com', rank: 0 }],
  ['openai', { name: 'OpenAI API', subscription: 'OpenAI Subscription', host: 'api.openai.com', rank: 1 }],
  ['copilot', { name: 'GitHub Copilot', rank: 2 }],
  ['anthropic_compat', { name: 'Anthropic Compatible' }],
  ['openai_compat', { name: 'OpenAI Compatible' }],
  ['bedrock', { name: 'AWS Bedrock' }],
  ['vertex', { name: 'Google Vertex' }],
]);

export const THINKING_OPTIONS = THINKING_LEVELS.map(({ id, name, description }) => ({
  value: id,
  label: name,
  description,
}));

export function getConnectionOptions(connections: readonly LlmConnection[]): SettingsMenuSelectOption[] {
  return connections.map((connection) => ({
    value: connection.slug,
    label: connection.name,
    description: providerName(connection),
  }));
}

export function getModelOptionsForConnection(connection?: LlmConnection): SettingsMenuSelectOption[] {
  if (!connection) return [];
  const models = connection.models?.length ? connection.models : getModelsForProviderType(connection.providerType);
  return models.map((model) => ({
    value: getModelId(model),
    label: titleOf(model),
    description: typeof model === 'string' ? undefined : model.description,
  }));
}

/** The default one first, then by provider, then by name. */
export function sortConnections(connections: readonly LlmConnectionWithStatus[]): LlmConnectionWithStatus[] {
  const rank = (connection: LlmConnectionWithStatus) =>
    connection.isDefault ? -1 : (providerOf(connection).rank ?? 9);
  return connections.toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}

export function describeConnection(connection: LlmConnectionWithStatus): string {
  const { authType, baseUrl, isAuthenticated } = connection;
  const host = baseUrl ? hostOf(baseUrl) : providerOf(connection).host;
  return [providerName(connection), authType !== 'oauth' && host, !isAuthenticated && '未認証']
    .filter(Boolean)
    .join(' · ');
}

function providerOf({ providerType, type }: LlmConnection): Provider {
  const id: string = providerType || type || '';
  return PROVIDERS.get(id) ?? { name: id || 'Unknown' };
}

function providerName(connection: LlmConnection): string {
  const { name, subscription = name } = providerOf(connection);
  return connection.authType === 'oauth' ? subscription : name;
}

function hostOf(address: string): string {
  return (URL.canParse(address) && new URL(address).host) || address;
}
