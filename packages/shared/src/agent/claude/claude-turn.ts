import type { UUID } from 'node:crypto';
import type { AbortReason } from '@zorva-agent/core';
import type { TurnRequest } from '../backend/types.ts';
import type { ClaudeRun } from './claude-run.ts';

/** What becomes of a message. */
export interface ClaudeTurn extends TurnRequest {
  /** Of its message in the runtime's conversation. */
  id: UUID;
  /** As long as it answers. */
  run?: ClaudeRun;
  /** The runtime has the message, and keeps it in the conversation. */
  isHeard?: boolean;
  stopReason?: AbortReason;
  /** A second run answers the same message. There is no third. */
  isRetry?: boolean;
}
