import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Answer } from './rules.ts';

/** Thrown to stop writing an answer whose connection has been closed. */
export class Disconnected extends Error {}

/** Writes one answer, as server-sent events or as a JSON document, at the speed that the answer specifies. */
export class Output {
  readonly #response: ServerResponse;
  readonly #answer: Answer;
  readonly #onCut: () => void;
  #sentPieces = 0;

  constructor(response: ServerResponse, answer: Answer, onCut: () => void) {
    this.#response = response;
    this.#answer = answer;
    this.#onCut = onCut;
  }

  event(data: object, name?: string): void {
    if (!this.#response.headersSent) this.#writeHead('text/event-stream');
    this.#response.write(`${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(data)}\n\n`);
  }

  /** Cuts `text` into pieces and calls `send` for each of them. */
  async pieces(text: string, send: (piece: string) => void): Promise<void> {
    // Never cuts inside a character. Runtimes that are not written in JavaScript reject half a surrogate pair.
    const characters = [...text];
    const size = Math.max(1, Math.ceil(characters.length / (this.#answer.pieces ?? 3)));
    for (let at = 0; at < characters.length; at += size) {
      if (this.#answer.delayMs) await sleep(this.#answer.delayMs);
      if (this.#response.destroyed) throw new Disconnected();
      if (this.#sentPieces === this.#answer.cutAfter) this.#cut();
      send(characters.slice(at, at + size).join(''));
      this.#sentPieces += 1;
    }
  }

  end(lastText = ''): void {
    this.#response.end(lastText);
  }

  /** Sends the whole answer at once, for a client that did not ask for a stream. */
  document(data: object): void {
    const text = JSON.stringify(data);
    this.#writeHead('application/json');
    if (this.#answer.cutAfter !== undefined) {
      this.#response.write(text.slice(0, text.length / 2));
      this.#cut();
    }
    this.#response.end(text);
  }

  #writeHead(contentType: string): void {
    this.#response.writeHead(200, {
      'content-type': contentType,
      'cache-control': 'no-cache',
      ...this.#answer.headers,
    });
  }

  #cut(): never {
    this.#onCut();
    this.#response.socket?.destroySoon(); // Closes the connection after the written data has been sent.
    throw new Disconnected();
  }
}
