import type { LlmConnection } from '@zorva-agent/core';
import {
  getModelId,
  isAnthropicProvider,
  isCodexModel,
  isCompatProvider,
  isCopilotProvider,
  isOpenAIProvider,
} from '@zorva-agent/shared/config';

/** The kinds of Claude for which the edit popovers ask. Only Anthropic knows them by these words. */
const CLAUDE_KINDS = ['haiku', 'sonnet'];

/** A model that the connection does not have gives way to the connection's own. */
export function fitModel(model: string | undefined, connection: LlmConnection | null): string | undefined {
  if (!model || !connection) return model;
  const { providerType, defaultModel } = connection;
  const offered = connection.models?.map(getModelId) ?? [];
  if (offered.includes(model)) return model;
  if (CLAUDE_KINDS.includes(model) && providerType !== 'anthropic') {
    return offered.find((id) => id.includes(model)) ?? defaultModel ?? model;
  }
  return mayHave(connection, model, offered) ? model : (defaultModel ?? model);
}

/** Lists of the providers' own models are never complete: an older one still works. */
function mayHave({ providerType }: LlmConnection, model: string, offered: string[]): boolean {
  const isListWhole = isCompatProvider(providerType) || isCopilotProvider(providerType);
  if (isListWhole && offered.length > 0) return false;
  if (isOpenAIProvider(providerType)) return isCodexModel(model);
  if (providerType === 'anthropic') return /claude|haiku|sonnet|opus/i.test(model);
  return !isAnthropicProvider(providerType) || !isCodexModel(model);
}
