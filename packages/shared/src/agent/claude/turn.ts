import type { UUID } from 'node:crypto';
import type { AbortReason, ThinkingLevel } from '@zorva-agent/core';
import type { SentAttachment } from '../backend/types.ts';
import type { ClaudeRun } from './claude-run.ts';

export interface UserMessage {
  message: string;
  attachments: SentAttachment[];
}

/** What becomes of a message. */
export interface Turn extends UserMessage {
  /** Of its message in the runtime's conversation. */
  id: UUID;
  /** As the user has sent it, without what an earlier turn has left. */
  originalMessage: string;
  /** For the runtime itself, which obeys it only when nothing else comes with it. */
  isCommand: boolean;
  thinkingLevel: ThinkingLevel;
  /** As long as it answers. */
  run?: ClaudeRun;
  /** The runtime has the message, and keeps it in the conversation. */
  isHeard?: boolean;
  stopReason?: AbortReason;
  /** A second run answers the same message. There is no third. */
  isRetry?: boolean;
}

export function joinMessages(earlier: UserMessage | undefined, later: UserMessage): UserMessage {
  if (!earlier) return later;
  return {
    message: `${earlier.message}\n\n${later.message}`,
    attachments: [...earlier.attachments, ...later.attachments],
  };
}
