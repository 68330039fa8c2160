import type { AgentEvent } from '@zorva-agent/core';

type TextComplete = Extract<AgentEvent, { type: 'text_complete' }>;

/**
 * What the model says in the main conversation. The runtime reports it in pieces, and each block of it once more when the
 * block has ended. The pages know a text by its turn id, so no two have the same.
 */
export class ClaudeAnswer {
  #messageId = '';
  #turnId = '';
  #textsInMessage = 0;
  #finished = '';
  #unfinished = '';

  /** A text that has not ended by now was broken off. The model says it again, in the place of what the pages have. */
  startMessage(messageId: string): void {
    this.#messageId = messageId;
    this.#turnId = messageId;
    this.#textsInMessage = 0;
    this.#finished = '';
    this.#unfinished = '';
  }

  addPiece(text: string): AgentEvent {
    this.#unfinished += text;
    return { type: 'text_delta', text, turnId: this.#turnId };
  }

  finishBlock(messageId: string, text: string): void {
    if (messageId !== this.#messageId) this.startMessage(messageId); // It was not streamed.
    this.#finished += text;
    this.#unfinished = '';
  }

  /** Gives the text since the last end, if there is any. */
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
