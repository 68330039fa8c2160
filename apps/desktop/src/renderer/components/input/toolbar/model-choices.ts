import type { ConnectionModel, LlmConnection } from '@zorva-agent/core';
import { getModelId, isCompatProvider, providerTypeToAgentProvider } from '@zorva-agent/shared/config/connection-rules';
import {
  ANTHROPIC_MODELS,
  getModelDisplayName,
  getModelShortName,
  hasThinkingLevels,
} from '@zorva-agent/shared/config/models';
import { PROVIDERS } from '@zorva-agent/shared/config/providers';
import { getProviderDisplayName } from '@/lib/provider-icons.ts';

export function modelsOf(connection?: LlmConnection): readonly ConnectionModel[] {
  return connection?.models ?? ANTHROPIC_MODELS;
}

/** Returns the model of an endpoint that has only one. Returns undefined if the user can choose between models. */
export function fixedModelOf(connection?: LlmConnection): string | undefined {
  const hasChoice = !connection || !isCompatProvider(connection.providerType) || (connection.models?.length ?? 0) > 1;
  return hasChoice ? undefined : (connection.defaultModel ?? undefined);
}

/**
 * Returns a short name, which does not contain the version. If several models in the list have the same short name, it
 * returns the id instead.
 */
export function titleOf(model: ConnectionModel, models: readonly ConnectionModel[]): string {
  if (typeof model !== 'string' && model.name) return model.name;
  const title = getModelShortName(getModelId(model));
  const isShared = models.some((other) => other !== model && getModelShortName(getModelId(other)) === title);
  return isShared ? getModelId(model) : title;
}

/** Returns the text for the picker's button, and whether the chosen model has thinking levels. */
export function describeModel(id: string, connection?: LlmConnection) {
  const model = modelsOf(connection).find((candidate) => getModelId(candidate) === id);
  const runtime = connection && providerTypeToAgentProvider(connection.providerType);
  if (typeof model === 'string') return { name: model, canThink: !runtime || hasThinkingLevels(id, runtime) };
  return {
    name: model?.name || getModelDisplayName(id),
    canThink: model?.supportsThinking ?? (!runtime || hasThinkingLevels(id, runtime)),
  };
}

export function groupByProvider<Connection extends LlmConnection>(connections: readonly Connection[]) {
  const runtimes = new Set(Object.values(PROVIDERS).map(({ runtime }) => runtime));
  return [...runtimes]
    .map((runtime) => ({
      name: getProviderDisplayName(runtime),
      members: connections.filter(({ providerType }) => providerTypeToAgentProvider(providerType) === runtime),
    }))
    .filter(({ members }) => members.length > 0);
}
