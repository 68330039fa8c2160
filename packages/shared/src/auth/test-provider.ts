import { createHash } from 'node:crypto';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { text } from 'node:stream/consumers';

interface ReceivedRequest {
  method: string;
  /** The origin that the client sent the request to, before `standInFor` redirected it. */
  origin: string;
  path: string;
  headers: IncomingMessage['headers'];
  /** The fields of the query, the form or the JSON body. */
  fields: Record<string, string>;
}

export interface ProviderAnswer {
  status?: number;
  headers?: Record<string, string>;
  /** A string is sent as it is, anything else as JSON. */
  body?: unknown;
}

/**
 * A provider on this machine, for tests of sign-ins. It has an MCP server at "/mcp" and registers clients. It asks for
 * consent at every path that ends in "/auth" or "/authorize", and issues tokens at every path that ends in "token" or
 * "access".
 */
export class TestProvider {
  /** All received requests, oldest first. */
  readonly requests: ReceivedRequest[] = [];
  /**
   * Answers that replace the usual ones, by path. A promise that never settles simulates a provider that does not
   * answer.
   */
  readonly answers = new Map<string, (request: ReceivedRequest) => ProviderAnswer | Promise<ProviderAnswer>>();
  /** What the person does at the consent page. */
  consent: 'given' | 'denied' | 'left open' = 'given';
  /** Fields that are added to the callback. They replace usual fields of the same name. */
  callbackFields: Record<string, string> = {};
  /** Converts new tokens into the body of the token endpoint's answer. */
  tokenAnswer: (tokens: Record<string, string | number>) => unknown = (tokens) => tokens;
  /** Each page that the browser has loaded. */
  readonly pages: { url: string; status: number; text: string }[] = [];

  readonly url: string;
  readonly #server: Server;
  readonly #fetch = globalThis.fetch;
  readonly #codes = new Map<string, Record<string, string>>();
  readonly #refreshTokens = new Set<string>();
  readonly #accessTokens = new Set<string>();
  #issued = 0;

  static async start(): Promise<TestProvider> {
    const server = createServer();
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    return new TestProvider(server);
  }

  private constructor(server: Server) {
    const address = server.address();
    if (typeof address !== 'object' || !address) throw new Error('The test provider does not listen');
    this.url = `http://127.0.0.1:${address.port}`;
    this.#server = server.on('request', async (request: IncomingMessage, response) => {
      const received = await this.#receive(request);
      this.requests.push(received);
      const answer = this.answers.get(received.path) ?? ((asked) => this.#answer(asked));
      const { status = 200, headers, body = '' } = await answer(received);
      response.writeHead(status, headers).end(typeof body === 'string' ? body : JSON.stringify(body));
    });
  }

  /**
   * Redirects all requests for these origins, such as "https://auth.example", to this provider. Requests to any other
   * host fail, except to this machine.
   */
  standInFor(...origins: string[]): void {
    globalThis.fetch = (input, init) => {
      const { origin, pathname, search, hostname } = new URL(input instanceof Request ? input.url : input);
      if (hostname === 'localhost' || hostname === '127.0.0.1') return this.#fetch(input, init);
      if (!origins.includes(origin)) return Promise.reject(new TypeError(`A test may not reach ${origin}`));
      const headers = new Headers(init?.headers);
      headers.set('x-origin', origin);
      return this.#fetch(this.url + pathname + search, { ...init, headers });
    };
  }

  /** Loads an address and follows its redirects, as a browser does. Tests pass this function to `setUrlOpener`. */
  readonly browse = async (url: string): Promise<void> => {
    const response = await fetch(url, { redirect: 'manual' });
    const next = response.headers.get('location');
    this.pages.push({ url, status: response.status, text: await response.text() });
    if (next) await this.browse(next);
  };

  /** Makes the MCP server refuse all access tokens that it has accepted so far. */
  revokeAccess(): void {
    this.#accessTokens.clear();
  }

  close(): void {
    globalThis.fetch = this.#fetch;
    this.#server.close().closeAllConnections();
  }

  async #receive(request: IncomingMessage): Promise<ReceivedRequest> {
    const { method = 'GET', headers } = request;
    const { pathname, searchParams } = new URL(request.url ?? '', this.url);
    const body = await text(request);
    const isJson = headers['content-type']?.startsWith('application/json');
    const sent = isJson ? JSON.parse(body) : Object.fromEntries(new URLSearchParams(body));
    const fields = { ...Object.fromEntries(searchParams), ...sent };
    return { method, origin: String(headers['x-origin'] ?? this.url), path: pathname, headers, fields };
  }

  #answer({ method, origin, path, fields, headers }: ReceivedRequest): ProviderAnswer {
    if (path === '/mcp') {
      const token = headers.authorization?.replace('Bearer ', '') ?? '';
      if (this.#accessTokens.has(token)) return { body: { jsonrpc: '2.0', id: fields.id, result: {} } };
      const hint = `${origin}/.well-known/oauth-protected-resource`;
      return { status: 401, headers: { 'WWW-Authenticate': `Bearer resource_metadata="${hint}"` } };
    }
    if (path === '/.well-known/oauth-protected-resource') {
      return { body: { resource: `${origin}/mcp`, authorization_servers: [origin] } };
    }
    if (path === '/.well-known/oauth-authorization-server') {
      return {
        body: {
          issuer: origin,
          authorization_endpoint: `${origin}/authorize`,
          token_endpoint: `${origin}/token`,
          registration_endpoint: `${origin}/register`,
        },
      };
    }
    if (method === 'POST' && path === '/register') return { status: 201, body: { ...fields, client_id: 'client-1' } };
    if (method === 'GET' && /\/auth(orize)?$/.test(path)) return this.#askForConsent(fields);
    if (method === 'POST' && /(token|access)$/.test(path)) return this.#giveTokens(fields);
    return { status: 404, body: 'Not found' };
  }

  #askForConsent(fields: Record<string, string>): ProviderAnswer {
    const { redirect_uri, state = '' } = fields;
    if (!redirect_uri || !fields.client_id) return { status: 400, body: 'Who is asking?' };
    if (this.consent === 'left open') return { body: 'Allow access?' };
    let result: Record<string, string> = { error: 'access_denied', error_description: 'The person said no' };
    if (this.consent === 'given') {
      result = { code: `code-${++this.#issued}` };
      this.#codes.set(`code-${this.#issued}`, fields);
    }
    const callback = new URL(redirect_uri);
    for (const [name, value] of Object.entries({ ...result, state, ...this.callbackFields })) {
      callback.searchParams.set(name, value);
    }
    return { status: 302, headers: { Location: callback.href } };
  }

  /** Each code and each refresh token works only once. */
  #giveTokens({ grant_type, code = '', code_verifier, redirect_uri, refresh_token = '' }: Record<string, string>) {
    const asked = this.#codes.get(code);
    const proof = createHash('sha256').update(code_verifier ?? '');
    const isProven = !asked?.code_challenge || asked.code_challenge === proof.digest('base64url');
    const isGood =
      grant_type === 'refresh_token'
        ? this.#refreshTokens.delete(refresh_token)
        : this.#codes.delete(code) && isProven && asked?.redirect_uri === redirect_uri;
    if (!isGood) {
      return { status: 400, body: { error: 'invalid_grant', error_description: 'Not valid, or used before' } };
    }
    const number = ++this.#issued;
    this.#refreshTokens.add(`refresh-${number}`);
    this.#accessTokens.add(`access-${number}`);
    const tokens = { access_token: `access-${number}`, refresh_token: `refresh-${number}` };
    return { body: this.tokenAnswer({ ...tokens, token_type: 'Bearer', expires_in: 3600 }) };
  }
}
