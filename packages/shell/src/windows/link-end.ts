import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import { MessageReader, writeMessage, type Frame, type FromPage, type ToPage } from '../wire.ts';

type Question = Extract<ToPage, { kind: 'message-box' | 'pick-folder' | 'save' }>;
/** A question before it has got its id. */
type WithoutId<Message> = Message extends unknown ? Omit<Message, 'id'> : never;

/** What a page sends, except its answers to questions. The returned value answers a call. */
export type Received = Exclude<FromPage, { kind: 'answer' }>;

/** In milliseconds. How long a page may take to save, including the calls that this needs. */
const saveLimit = 1500;

/** The main process's end of a page's link. It outlives a reload: messages then wait for the new page. */
export class LinkEnd {
  /** A secret that the shell gives only to this page. The page opens its link with it. */
  readonly ticket = randomBytes(24).toString('base64url');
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

  /** Resolves with `undefined` if the page goes away first. */
  ask(question: WithoutId<Question>): Promise<unknown> {
    const id = ++this.#lastQuestion;
    this.send({ ...question, id });
    return new Promise((resolve) => this.#questions.set(id, resolve));
  }

  /** To be called before the page ends. Resolves when the page has saved everything, or when that takes too long. */
  async settle(): Promise<void> {
    if (!this.#socket) return;
    const isDone = this.ask({ kind: 'save' }).then(() => Promise.all(this.#calls));
    await Promise.race([isDone, sleep(saveLimit, undefined, { ref: false })]);
  }

  get isAsking(): boolean {
    return this.#questions.size > 0;
  }

  /** The page is gone. Drops its open questions and the messages that wait for it. */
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
      for (const frame of frames) socket.send(frame); // not `this.#socket`, because a new page may have the link by now
    } else {
      try {
        await this.#receive(message, values);
      } catch (error) {
        // The page waits for no answer, and its messages must not end this process.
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
