import type { BackendConfig, UserMessage } from './types.ts';

/** Which conversation of its runtime an agent goes on with, and what the model has still to hear in it. */
export class ConversationMemory {
  /** The runtime's own id. Without one, the next turn begins a new conversation. */
  id: string | null;
  /** Of a turn that was stopped before the runtime had it. The next message brings it, until the runtime has that. */
  unheard: UserMessage | undefined;
  /** What a new conversation has to know of a lost one, until the runtime has it. */
  recoveryContext: string | null = null;
  readonly #config: BackendConfig;

  constructor(config: BackendConfig) {
    this.#config = config;
    this.id = config.session?.sdkSessionId ?? null;
  }

  /** The runtime has named the conversation. The id is stored at once. */
  keepId(id: string): void {
    if (id === this.id) return;
    this.id = id;
    this.#config.onSdkSessionIdUpdate?.(id);
  }

  /** The runtime has the conversation no more. */
  dropId(): void {
    this.id = null;
    this.#config.onSdkSessionIdCleared?.();
  }

  /** The message, behind what the model has not heard. */
  withUnheard(message: UserMessage): UserMessage {
    if (!this.unheard) return message;
    return {
      message: `${this.unheard.message}\n\n${message.message}`,
      attachments: [...this.unheard.attachments, ...message.attachments],
    };
  }

  /** The runtime has the message, and all that came with it. */
  noteHeard(): void {
    this.unheard = undefined;
    this.recoveryContext = null;
  }

  clear(): void {
    this.id = null;
    this.noteHeard();
  }
}
