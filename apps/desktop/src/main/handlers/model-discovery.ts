import { IPC_CHANNELS } from '../../shared/channels.ts';
import { asOutcome, notBuiltYet } from './replies.ts';
import type { Handlers } from './types.ts';

/** Codex and Copilot list their models themselves, which needs their runtimes. */
export function modelDiscoveryHandlers() {
  return {
    [IPC_CHANNELS.LLM_CONNECTION_REFRESH_MODELS]: () => asOutcome('Failed to refresh models', notBuiltYet),
  } satisfies Partial<Handlers>;
}
