import type { AbortReason } from '@zorva-agent/core';
import type { BackendConfig, TurnRequest, UserMessage } from './types.ts';

interface EndedTurn extends TurnRequest {
  /** The runtime has received the message and keeps it in the conversation. */
  isDelivered?: boolean;
  stopReason?: AbortReason;
}

/** Stores the id of the runtime's conversation, and the texts that must be added to the next message. */
export class ConversationMemory {
  /** The id that the runtime has given to the conversation. When it is null, the next turn starts a new conversation. */
  id: string | null;
  /** A message that the runtime did not receive before its turn ended. The next message includes it. */
  undelivered: UserMessage | undefined;
  /** A summary of a lost conversation. It is sent with the first message of the new conversation. */
  recoveryContext: string | null = null;
  readonly #config: BackendConfig;

  constructor(config: BackendConfig) {
    this.#config = config;
    this.id = config.session?.sdkSessionId ?? null;
  }

  /** Called when the runtime reports the conversation's id. The id is stored at once. */
  keepId(id: string): void {
    if (id === this.id) return;
    this.id = id;
    this.#config.onSdkSessionIdUpdate?.(id);
  }

  /** Called when the runtime no longer has the conversation. */
  dropId(): void {
    this.id = null;
    this.#config.onSdkSessionIdCleared?.();
  }

  /** Returns the message. If an earlier message was not delivered, its text and attachments are put before it. */
  withUndelivered(message: UserMessage): UserMessage {
    if (!this.undelivered) return message;
    return {
      message: `${this.undelivered.message}\n\n${message.message}`,
      attachments: [...this.undelivered.attachments, ...message.attachments],
    };
  }

  /**
   * Called when a turn has ended. Keeps its message if the runtime has not received it, with two exceptions: the session
   * quotes a message that the user has stopped, and a message that the runtime has refused would be refused again.
   */
  endTurn(turn: EndedTurn, isRefused = false): void {
    if (turn.isDelivered || turn.isCommand || turn.stopReason === 'user_stop') return;
    this.undelivered = isRefused ? undefined : turn;
  }

  /** Called when the runtime has received the message with everything that was added to it. */
  markDelivered(): void {
    this.undelivered = undefined;
    this.recoveryContext = null;
  }

  clear(): void {
    this.id = null;
    this.markDelivered();
  }
}
