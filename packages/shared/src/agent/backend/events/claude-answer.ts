import type { AgentEvent } from '@zorva-agent/core';

type TextComplete = Extract<AgentEvent, { type: 'text_complete' }>;

/**
 * Collects the model's text in the main conversation. The runtime sends each text block in pieces, and once more as a
 * whole when the block ends. Every text gets a turn id of its own, because the pages merge texts that share an id.
 */
export class ClaudeAnswer {
  #messageId = '';
  #turnId = '';
  #textsInMessage = 0;
  #finished = '';
  #unfinished = '';

  get isUnfinished(): boolean {
    return this.#unfinished !== '';
  }

  /** Drops an unfinished text, because the model repeats it in the new message. The pages then replace the old text. */
  startMessage(messageId: string): void {
    this.#messageId = messageId;
    this.#turnId = messageId;
    this.#textsInMessage = 0;
    this.#finished = '';
    this.#unfinished = '';
  }

  /** Called when the runtime has dropped the unfinished text, because its request has failed. */
  dropUnfinished(): void {
    this.#unfinished = '';
  }

  addPiece(text: string): AgentEvent {
    this.#unfinished += text;
    return { type: 'text_delta', text, turnId: this.#turnId };
  }

  finishBlock(messageId: string, text: string): void {
    if (messageId !== this.#messageId) this.startMessage(messageId); // the message was not streamed
    this.#finished += text;
    this.#unfinished = '';
  }

  /**
   * Returns an event with the text that has arrived since the last call of `end`, or an empty list if there is none.
   */
  end(isIntermediate: boolean): TextComplete[] {
    const text = this.#finished + this.#unfinished;
    if (!text) return [];
    const event: TextComplete = { type: 'text_complete', text, isIntermediate, turnId: this.#turnId };
    this.#textsInMessage++;
    this.#turnId = `${this.#messageId}-${this.#textsInMessage}`;
    this.#finished = '';
    this.#unfinished = '';
    return [event];
  }
}
