/*
 * Starts a child process and exchanges messages with it over its standard input and output. A
 * request is stored under its id and waits until a line with the same id settles it, the time
 * limit passes or the process ends. Messages that the server starts go to the two callbacks in the
 * options. The first reason for an end is kept, and it rejects open requests as well as later
 * ones. `initialize` must finish before other requests are sent.
 */
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { createLogger, readLines, toJson } from '../../utils/index.ts';
import { connectionLost, ExplainedError } from '../kept-runtime/failure.ts';
import { deferred, type Deferred } from '../kept-runtime/waiting.ts';
import { FAILED_TO_START, NOT_FOUND } from './errors.ts';

const log = createLogger('codex');

interface AppServerOptions {
  program: string;
  cwd: string;
  env: Record<string, string>;
  onNotification(method: string, params: unknown): void;
  /** Returns the result, or undefined for an unknown request. */
  onRequest(method: string, params: unknown): Promise<object | undefined>;
}

const REQUEST_LIMIT_MS = 30_000;

const messageSchema = z.object({
  id: z.union([z.string(), z.number()]).optional(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.object({ message: z.string() }).optional(),
});

/**
 * Exchanges JSON-RPC messages with a Codex app-server, one message per line. Messages are not logged, because several
 * contain tokens.
 */
export class AppServerClient {
  /** Resolves with the reason when the process has ended. */
  readonly ended: Promise<Error>;
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #options: AppServerOptions;
  /**
   * The keys are strings, and incoming ids are converted with `String`, so a response finds its
   * request even if the server returns "3" as the number 3.
   */
  readonly #pending = new Map<string, Deferred<unknown>>();
  #nextId = 1;
  #endReason: Error | undefined;

  constructor(options: AppServerOptions) {
    const { program, cwd, env } = options;
    this.#options = options;
    const child = spawn(program, ['app-server'], { cwd, env: { ...env, FORCE_COLOR: '0' }, windowsHide: true });
    this.#child = child;
    child.stdin.on('error', () => {}); // ignores write errors, because the exit is reported below
    // Discards the error output. If nobody read it, a full pipe could block the process.
    child.stderr.resume();
    readLines(child.stdout, (line) => this.#read(line));
    this.ended = new Promise((resolve) => {
      const end = (reason: Error) => {
        // Keeps a reason that `kill` has already set, because the exit that follows would
        // otherwise replace it with a general one.
        this.#endReason ??= reason;
        for (const { reject } of this.#pending.values()) reject(this.#endReason);
        resolve(this.#endReason);
      };
      child.on('error', (error) => end(new ExplainedError(NOT_FOUND, error.message)));
      child.once('exit', () => end(connectionLost('Codex')));
    });
  }

  get isConnected(): boolean {
    return !this.#endReason;
  }

  /** Must be called before every other request. */
  async initialize(): Promise<void> {
    const clientInfo = { name: 'Zorva Agent', title: null, version: '0.3.1' };
    await this.request('initialize', { clientInfo, capabilities: { experimentalApi: true } });
    this.#write({ method: 'initialized', params: {} });
  }

  /** Sends a request. If the server does not respond in time, it is killed, because its state is then unknown. */
  async request(method: string, params: object, limitMs = REQUEST_LIMIT_MS): Promise<unknown> {
    if (this.#endReason) throw this.#endReason;
    const id = String(this.#nextId++);
    const answer = deferred<unknown>();
    const timer = setTimeout(() => {
      const text = `Request timeout: ${method} (${id}) did not receive a response within ${limitMs}ms`;
      // The kill does not reject the request directly. For example, after 30,000 ms `kill` stores
      // this error, the process exits, and `end` then rejects every open request with it.
      this.kill(method === 'initialize' ? new ExplainedError(FAILED_TO_START, text) : new Error(text));
    }, limitMs);
    this.#pending.set(id, answer);
    this.#write({ id, method, params });
    try {
      return await answer.promise;
    } finally {
      clearTimeout(timer);
      this.#pending.delete(id);
    }
  }

  kill(reason: Error = connectionLost('Codex')): void {
    // Set before the process has exited, so `isConnected` is false and new requests fail at once.
    this.#endReason ??= reason;
    this.#child.kill('SIGKILL');
  }

  #write(message: object): void {
    this.#child.stdin.write(`${toJson({ jsonrpc: '2.0', ...message })}\n`);
  }

  #read(line: string): void {
    if (!line.trim()) return;
    try {
      const { id, method, params, result, error } = messageSchema.parse(JSON.parse(line));
      // A method without an id is a notification, and one with an id is a request, even if the id
      // is 0. Without a method, the line is a response, which is ignored if its request is no
      // longer open.
      if (method && id === undefined) this.#options.onNotification(method, params);
      else if (method) void this.#answer(method, params).then((answer) => this.#write({ id, ...answer }));
      else if (error) this.#pending.get(String(id))?.reject(new Error(error.message));
      else this.#pending.get(String(id))?.resolve(result);
    } catch (error) {
      // A syntax error's own message can quote the line, so it is not logged.
      log.debug(`Failed to handle a line: ${error instanceof SyntaxError ? 'no JSON' : reasonOf(error)}`);
    }
  }

  /** Always returns a response, because the server would otherwise wait forever. */
  async #answer(method: string, params: unknown): Promise<object> {
    try {
      const result = await this.#options.onRequest(method, params);
      return result ? { result } : { error: { code: -32601, message: `Not supported: ${method}` } };
    } catch (error) {
      return { error: { code: -32000, message: reasonOf(error) } };
    }
  }
}
