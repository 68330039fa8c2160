import type { LlmConnection } from '@zorva-agent/core';
import {
  getModelId,
  isAnthropicProvider,
  isCodexModel,
  isCompatProvider,
  isCopilotProvider,
  isOpenAIProvider,
} from '@zorva-agent/shared/config';

/** Short names of models, which the popovers for quick edits use. Only Anthropic's connections understand them. */
const CLAUDE_KINDS = ['haiku', 'sonnet'];

/** Returns the model, or the connection's default when the connection does not offer it. */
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

/** Whether the connection may offer a model that is not in its list. Providers often omit older models that still work. */
function mayHave({ providerType }: LlmConnection, model: string, offered: string[]): boolean {
  const isListWhole = isCompatProvider(providerType) || isCopilotProvider(providerType);
  if (isListWhole && offered.length > 0) return false;
  if (isOpenAIProvider(providerType)) return isCodexModel(model);
  if (providerType === 'anthropic') return /claude|haiku|sonnet|opus/i.test(model);
  return !isAnthropicProvider(providerType) || !isCodexModel(model);
}
