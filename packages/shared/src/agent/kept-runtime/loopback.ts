import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { reasonOf } from '@zorva-agent/core/utils';
import { toJson } from '../../utils/index.ts';

/** Answers one kind of request. The signal is aborted when the program that sent the request has ended. */
type Route = (body: unknown, signal: AbortSignal) => Promise<unknown>;

/**
 * A local server for requests from the runtime's own programs. Any program and any web page can reach it, so every
 * request needs the token.
 */
export class Loopback {
  readonly token = randomBytes(24).toString('hex');
  port = 0;
  readonly #routes = new Map<string, Route>();
  readonly #server = createServer((request, response) => void this.#answer(request, response));

  async start(): Promise<void> {
    await once(this.#server.listen(0, '127.0.0.1').unref(), 'listening');
    const address = this.#server.address();
    if (typeof address === 'object' && address) this.port = address.port;
  }

  serve(path: string, route: Route): { url: string; token: string } {
    this.#routes.set(path, route);
    return { url: `http://127.0.0.1:${this.port}${path}`, token: this.token };
  }

  dispose(): void {
    this.#server.close().closeAllConnections();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const route = request.method === 'POST' && this.#hasToken(request) && this.#routes.get(request.url ?? '');
    if (!route) return void response.writeHead(404).end();
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    const body = await json(request).catch(() => undefined);
    // The hook needs an error status here to notice that the call was not judged.
    if (body === undefined) return void response.writeHead(400).end();
    const answer = await route(body, gone.signal).catch((error: unknown) => ({ error: reasonOf(error) }));
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(toJson(answer));
  }

  #hasToken({ headers }: IncomingMessage): boolean {
    const given = Buffer.from(headers.authorization ?? '');
    const wanted = Buffer.from(`Bearer ${this.token}`);
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  }
}
