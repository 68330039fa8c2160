import type { LlmConnection, LlmConnectionWithStatus } from '@zorva-agent/core';
import { THINKING_LEVELS } from '@zorva-agent/shared/agent/thinking-levels';
import { getModelId, getModelsForProviderType } from '@zorva-agent/shared/config/connection-rules';
import { findProvider, PROVIDERS, type Provider } from '@zorva-agent/shared/config/providers';
import { titleOf } from '@/components/input/toolbar/model-choices.ts';
import type { SettingsMenuSelectOption } from '@/components/settings/option-list.tsx';

const OWN_ENDPOINTS = Object.values<Provider>(PROVIDERS).filter(({ endpoint }) => endpoint === 'own');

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
    label: titleOf(model, models),
    description: typeof model === 'string' ? undefined : model.description,
  }));
}

/**
 * Sorts the connections for the list. The default connection comes first. Then come the connections to the providers'
 * own servers, in the order of `OWN_ENDPOINTS`, and then those to other servers. Equal connections are sorted by name.
 */
export function sortConnections(connections: readonly LlmConnectionWithStatus[]): LlmConnectionWithStatus[] {
  const rank = (connection: LlmConnectionWithStatus) => {
    if (connection.isDefault) return -1;
    const at = OWN_ENDPOINTS.findIndex((provider) => provider === providerOf(connection));
    return at < 0 ? OWN_ENDPOINTS.length : at;
  };
  return connections.toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}

export function describeConnection(connection: LlmConnectionWithStatus): string {
  const { authType, baseUrl, isAuthenticated } = connection;
  const address = baseUrl || providerOf(connection)?.address;
  return [providerName(connection), authType !== 'oauth' && address && hostOf(address), !isAuthenticated && '未認証']
    .filter(Boolean)
    .join(' · ');
}

function providerOf({ providerType, type }: LlmConnection): Provider | undefined {
  return findProvider(providerType || type || '');
}

function providerName(connection: LlmConnection): string {
  const provider = providerOf(connection);
  if (!provider) return connection.providerType || connection.type || 'Unknown';
  return (connection.authType === 'oauth' && provider.subscriptionName) || provider.name;
}

function hostOf(address: string): string {
  return (URL.canParse(address) && new URL(address).host) || address;
}
