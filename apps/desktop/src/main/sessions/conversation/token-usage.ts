import type { ContextUsage, TokenUsage, TurnUsage } from '@zorva-agent/core';
import { noTokensUsed } from '@zorva-agent/shared/sessions';
import type { ManagedSession } from '../session/managed-session.ts';

/** While a turn runs: how full the context is. */
export function updateContextUsage(session: ManagedSession, { inputTokens, contextWindow }: ContextUsage): TokenUsage {
  session.tokenUsage ??= noTokensUsed();
  session.tokenUsage.inputTokens = inputTokens;
  if (contextWindow) session.tokenUsage.contextWindow = contextWindow;
  return session.tokenUsage;
}

/** At a turn's end: what it has used is added to what the session has. */
export function addTurnUsage(session: ManagedSession, turn: TurnUsage): void {
  const total = updateContextUsage(session, turn);
  total.outputTokens += turn.outputTokens;
  total.totalTokens = total.inputTokens + total.outputTokens;
  total.costUsd += turn.costUsd ?? 0;
  // Of the latest model call, as the input is.
  total.cacheReadTokens = turn.cacheReadTokens ?? 0;
  total.cacheCreationTokens = turn.cacheCreationTokens ?? 0;
}
