import type { AbortReason, ThinkingLevel } from '@zorva-agent/core';
import type { SentAttachment } from '../backend/types.ts';
import type { ClaudeRun } from './claude-run.ts';

export interface UserMessage {
  message: string;
  attachments: SentAttachment[];
}

/** What becomes of a message. */
export interface Turn extends UserMessage {
  thinkingLevel: ThinkingLevel;
  /** As long as it answers. */
  run?: ClaudeRun;
  /** The runtime has the message, and keeps it in the conversation. */
  isHeard?: boolean;
  stopReason?: AbortReason;
  /** A second run answers the same message. There is no third. */
  isRetry?: boolean;
  /** What a new conversation has to know of the lost one. */
  recoveryContext?: string | null;
}

export function joinMessages(earlier: UserMessage | undefined, later: UserMessage): UserMessage {
  if (!earlier) return later;
  return {
    message: `${earlier.message}\n\n${later.message}`,
    attachments: [...earlier.attachments, ...later.attachments],
  };
}
