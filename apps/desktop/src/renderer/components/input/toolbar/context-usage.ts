import { getModelContextWindow, isCodexModel, isCopilotModel } from '@zorva-agent/shared/config/models';
import { formatTokenCount } from '@zorva-agent/ui/lib/format.ts';
import type { ContextStatus } from '../composer-props.ts';

/** At this share of the context window, the agent compacts the conversation by itself. */
const COMPACTION_SHARE = 0.775;
const WARNING_PERCENT = 80;

/** Returns how close the conversation is to a compaction, in percent. Returns null if it is too early for a warning. */
export function contextWarning(status: ContextStatus, model: string, providerType?: string): number | null {
  const contextWindow = status.contextWindow || getModelContextWindow(model);
  const compacts = !isCodexModel(model) && !isCopilotModel(model) && providerType !== 'copilot';
  if (!compacts || status.isCompacting || !status.inputTokens || !contextWindow) return null;
  const percent = Math.round((status.inputTokens * 100) / Math.round(contextWindow * COMPACTION_SHARE));
  return percent >= WARNING_PERCENT ? Math.min(percent, 99) : null;
}

/** Writes millions in the form "2.5M", and smaller numbers like `formatTokenCount`. */
export function formatContextSize(tokens: number): string {
  return tokens < 1_000_000 ? formatTokenCount(tokens) : `${(tokens / 1_000_000).toFixed(1)}M`;
}
