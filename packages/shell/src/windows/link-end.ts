import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import { MessageReader, writeMessage, type Frame, type FromPage, type ToPage } from '../wire.ts';

type Question = Extract<ToPage, { kind: 'message-box' | 'pick-folder' | 'save' }>;
/** A question without its id, which `ask` adds. */
type WithoutId<Message> = Message extends unknown ? Omit<Message, 'id'> : never;

/** A message that a page has sent, except answers to questions, which `LinkEnd` handles itself. */
export type Received = Exclude<FromPage, { kind: 'answer' }>;

/** In milliseconds. How long a page may take to save before it ends. */
const saveLimit = 1500;

/**
 * The main process's side of the link to a page. It stays the same when the page reloads: messages then wait until the
 * new page has connected.
 */
export class LinkEnd {
  /** A secret that the shell gives only to this page. The page must show it when it connects. */
  readonly ticket = randomBytes(24).toString('base64url');
  /** Handles a message from the page. If the message is a call, the returned value is sent to the page as the result. */
  readonly #receive: (message: Received, values: unknown[]) => unknown;
  readonly #questions = new Map<number, (answer: unknown) => void>();
  /** The page's calls that are not answered yet. */
  readonly #calls = new Set<Promise<unknown>>();
  #lastQuestion = 0;
  #socket: WebSocket | null = null;
  #waiting: Frame[] = [];

  constructor(receive: (message: Received, values: unknown[]) => unknown) {
    this.#receive = receive;
  }

  connect(socket: WebSocket): void {
    if (this.#socket) this.drop();
    this.#socket = socket;
    const reader = new MessageReader<FromPage>((message, values) => void this.#read(message, values, socket));
    socket.on('message', (data: Buffer, isBinary) => reader.read(isBinary ? data : data.toString()));
    socket.on('error', () => {}); // `close` follows
    socket.on('close', () => {
      if (this.#socket === socket) this.drop();
    });
    for (const frame of this.#waiting.splice(0)) socket.send(frame);
  }

  send(message: ToPage, values: unknown[] = []): void {
    const frames = writeMessage(message, values);
    if (this.#socket) for (const frame of frames) this.#socket.send(frame);
    else this.#waiting.push(...frames);
  }

  /** Sends a question to the page and resolves with the answer, or with `undefined` if the page goes away first. */
  ask(question: WithoutId<Question>): Promise<unknown> {
    const id = ++this.#lastQuestion;
    this.send({ ...question, id });
    return new Promise((resolve) => this.#questions.set(id, resolve));
  }

  /** Call this before the page ends. Resolves when the page has saved everything, or when that takes too long. */
  async settle(): Promise<void> {
    if (!this.#socket) return;
    const isDone = this.ask({ kind: 'save' }).then(() => Promise.all(this.#calls));
    await Promise.race([isDone, sleep(saveLimit, undefined, { ref: false })]);
  }

  get isAsking(): boolean {
    return this.#questions.size > 0;
  }

  /** Call this when the page is gone. Ends the open questions and drops the messages that wait for the page. */
  drop(): void {
    this.#socket?.terminate();
    this.#socket = null;
    this.#waiting = [];
    for (const settle of this.#questions.values()) settle(undefined);
    this.#questions.clear();
  }

  async #read(message: FromPage, values: unknown[], socket: WebSocket): Promise<void> {
    if (message.kind === 'answer') {
      this.#questions.get(message.id)?.(values[0]);
      this.#questions.delete(message.id);
    } else if ('id' in message) {
      const answer = this.#answer(message, values);
      this.#calls.add(answer);
      const frames = await answer;
      this.#calls.delete(answer);
      // Answers on the socket of the call, because `this.#socket` may belong to a new page by now.
      for (const frame of frames) socket.send(frame);
    } else {
      try {
        await this.#receive(message, values);
      } catch (error) {
        // The page expects no answer to this message, so the error is only logged.
        console.error(`What a page told (${message.kind}) failed:`, error);
      }
    }
  }

  async #answer(call: Extract<Received, { id: number }>, values: unknown[]): Promise<Frame[]> {
    const { id } = call;
    try {
      return writeMessage<ToPage>({ kind: 'result', id }, [await this.#receive(call, values)]);
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      return writeMessage<ToPage>({ kind: 'failure', id, message }, []);
    }
  }
}
