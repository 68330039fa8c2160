import type { Readable, Writable } from 'node:stream';
import { Emitter } from '../emitter.ts';
import type { Commands, Events, TargetInfo } from './devtools-protocol.ts';

/**
 * In bytes. The browser closes the pipe at a message of about 100 MB, so the shell does not send messages that are
 * longer than this limit.
 */
const longestMessage = 64 * 1024 * 1024;

/** The DevTools protocol over a pipe. Each message is a JSON text that ends with a zero byte. */
export class DevToolsPipe extends Emitter<{ attached: [session: DevToolsSession, target: TargetInfo]; closed: [] }> {
  readonly browser: DevToolsSession;
  readonly #toBrowser: Writable;
  readonly #sessions = new Map<string | undefined, DevToolsSession>();

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    super();
    this.#toBrowser = toBrowser;
    this.browser = this.#newSession();
    this.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      this.emit('attached', this.#newSession(sessionId), targetInfo);
    });
    this.browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.#sessions.get(sessionId)?.close();
      this.#sessions.delete(sessionId);
    });

    let parts: Buffer[] = [];
    fromBrowser.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        this.#receive(Buffer.concat([...parts, chunk.subarray(start, end)]).toString());
        parts = [];
        start = end + 1;
      }
      parts.push(chunk.subarray(start));
    });
    const close = () => this.#close();
    fromBrowser.on('close', close).on('error', close);
    toBrowser.on('error', close);
  }

  get isClosed(): boolean {
    return this.#sessions.size === 0;
  }

  #receive(text: string): void {
    const { sessionId, method, params, ...answer } = JSON.parse(text);
    const session = this.#sessions.get(sessionId);
    if (method) session?.emit(method, params);
    else session?.settle(answer);
  }

  #newSession(sessionId?: string): DevToolsSession {
    const session = new DevToolsSession((message) => {
      const text = JSON.stringify({ ...message, sessionId });
      if (Buffer.byteLength(text) > longestMessage)
        throw new RangeError(`${message.method}: too large for the browser`);
      this.#toBrowser.write(`${text}\0`);
    });
    this.#sessions.set(sessionId, session);
    return session;
  }

  #close(): void {
    if (this.isClosed) return;
    for (const session of this.#sessions.values()) session.end();
    this.#sessions.clear();
    this.emit('closed');
  }
}

interface Command {
  id: number;
  method: keyof Commands;
  params: unknown;
}

interface Answer {
  /** The id of the command to which this is the answer. */
  id: number;
  result?: unknown;
  error?: { message: string };
}

/** One attached page or worker, or the browser itself. */
export class DevToolsSession extends Emitter<{ [Name in keyof Events]: [event: Events[Name]] }> {
  /** Resolves when the page or worker has closed, but not when the browser is gone. */
  readonly closed: Promise<void>;
  #setClosed = () => {};
  #hasEnded = false;
  #lastId = 0;
  readonly #write: (command: Command) => void;
  readonly #calls = new Map<number, { method: string; resolve(result: unknown): void; reject(error: Error): void }>();

  constructor(write: (command: Command) => void) {
    super();
    this.#write = write;
    this.closed = new Promise((resolve) => (this.#setClosed = resolve));
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...params: Parameters<Commands[Method]>
  ): Promise<ReturnType<Commands[Method]>> {
    return new Promise((resolve, reject) => {
      if (this.#hasEnded) throw new Error(`${method}: the target is gone`);
      const id = ++this.#lastId;
      this.#write({ id, method, params: params[0] });
      this.#calls.set(id, { method, resolve, reject });
    });
  }

  /** Sends a command and ignores its failure. For commands that fail only if their page, dialog or request is gone. */
  tell<Method extends keyof Commands>(method: Method, ...params: Parameters<Commands[Method]>): void {
    this.send(method, ...params).catch(() => {});
  }

  /** Called by the pipe when an answer arrives. */
  settle({ id, result, error }: Answer): void {
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }

  /** Called by the pipe when the page or worker has closed. */
  close(): void {
    this.#setClosed(); // before the calls fail, so that their callers can already see that the page is closed
    this.end();
  }

  /** Called by the pipe when the browser is gone. */
  end(): void {
    this.#hasEnded = true;
    for (const { method, reject } of this.#calls.values()) reject(new Error(`${method}: the target is gone`));
    this.#calls.clear();
  }
}
