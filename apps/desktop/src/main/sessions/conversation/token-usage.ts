import type { ContextUsage, TokenUsage, TurnUsage } from '@zorva-agent/core';
import { noTokensUsed } from '@zorva-agent/shared/sessions';
import type { ManagedSession } from '../session/managed-session.ts';

/** Stores the current size of the context, during a turn. */
export function updateContextUsage(session: ManagedSession, { inputTokens, contextWindow }: ContextUsage): TokenUsage {
  session.tokenUsage ??= noTokensUsed();
  session.tokenUsage.inputTokens = inputTokens;
  if (contextWindow) session.tokenUsage.contextWindow = contextWindow;
  return session.tokenUsage;
}

/** Adds the usage of a finished turn to the totals of the session. */
export function addTurnUsage(session: ManagedSession, turn: TurnUsage): void {
  const total = updateContextUsage(session, turn);
  total.outputTokens += turn.outputTokens;
  total.totalTokens = total.inputTokens + total.outputTokens;
  total.costUsd += turn.costUsd ?? 0;
  // The cache counts are replaced instead of added, because they describe the latest model call, like `inputTokens`.
  total.cacheReadTokens = turn.cacheReadTokens ?? 0;
  total.cacheCreationTokens = turn.cacheCreationTokens ?? 0;
}
