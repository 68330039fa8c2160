import type { UUID } from 'node:crypto';
import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import type { AbortReason } from '@zorva-agent/core';
import type { Outage } from '../backend/outage.ts';
import type { TurnRequest } from '../backend/types.ts';
import type { ClaudeRun } from './claude-run.ts';

/** The state of one message while it is answered. */
export interface ClaudeTurn extends TurnRequest {
  /** The message's id in the runtime's conversation. */
  id: UUID;
  /**
   * The message as the runtime receives it. A second run gets the same text, because new sources are introduced only
   * the first time that a message is built.
   */
  built?: SDKUserMessage;
  /** Set while the runtime answers. */
  run?: ClaudeRun;
  /** The runtime has received the message and keeps it in the conversation. */
  isDelivered?: boolean;
  stop: AbortController;
  stopReason?: AbortReason;
  outage: Outage;
  /** The message is being answered by a second run. There is no third one. */
  isRetry?: boolean;
}
