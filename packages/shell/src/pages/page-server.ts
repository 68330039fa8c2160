import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { extname, join, resolve, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { largestFrame } from '../wire.ts';

/**
 * The path of the empty page with which a window opens. It is as short as possible, because the browser shows host and
 * path as the window's title until this page has loaded.
 */
const blankPath = '/';
const linkPath = '/~link';
const linkProtocol = 'shell';
/** The path of files that never change, because their names contain a hash of their content. */
const assetsPath = '/assets/';

const contentTypes: Record<string, string> = {
  '.css': 'text/css',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.mjs': 'text/javascript',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

interface PageServerOptions {
  /** This server's address in the browser, such as `http://app.localhost`. */
  origin: string;
  /** The origin of the application's pages. Differs from `origin` if a development server serves them. */
  pageOrigin: string;
  pagesDir: string;
  icon?: string;
  name: string;
  appearanceScript?: string;
}

interface Reply {
  status: number;
  type?: string;
  body?: string | Buffer;
}

/** A page that waits for its WebSocket. */
interface LinkedPage {
  connect(socket: WebSocket): void;
}

/**
 * Serves the pages and their WebSockets on loopback. Every local process and every site in any browser can send
 * requests to this server, so it checks two things. A request must name the server's own host, because another site can
 * make its host name point to this machine. A request must also contain the cookie that only the application's own
 * browser has. A WebSocket also needs the pages' origin and the ticket of its page.
 */
export class PageServer {
  readonly cookie = { name: 'key', value: randomBytes(24).toString('base64url') };
  readonly blankPage: string;
  readonly linkAddress: string;
  readonly #options: PageServerOptions;
  readonly #findPage: (ticket: string) => LinkedPage | undefined;
  readonly #http = createServer((request, response) => void this.#answer(request, response));
  readonly #links = new WebSocketServer({
    noServer: true,
    maxPayload: largestFrame,
    perMessageDeflate: false,
    handleProtocols: () => linkProtocol,
  });

  constructor(options: PageServerOptions, findPage: (ticket: string) => LinkedPage | undefined) {
    this.#options = options;
    this.#findPage = findPage;
    this.blankPage = options.origin + blankPath;
    this.linkAddress = options.origin.replace('http', 'ws') + linkPath;
    this.#http.on('upgrade', (request, socket, head) => this.#openLink(request, socket, head));
  }

  /** Returns the port on which the server listens. */
  async start(): Promise<number> {
    this.#http.listen(0, '127.0.0.1');
    await once(this.#http, 'listening');
    const address = this.#http.address();
    if (address === null || typeof address === 'string') throw new Error('The page server has no port');
    return address.port;
  }

  dispose(): void {
    this.#http.close();
    this.#http.closeAllConnections();
    for (const socket of this.#links.clients) socket.terminate();
  }

  #openLink(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // The client may close the connection at any time. Without this listener, the error would end the process.
    socket.on('error', () => {});
    const { origin, pageOrigin } = this.#options;
    const ticket = request.headers['sec-websocket-protocol']?.split(/, */)[1] ?? '';
    // A development server is another site, so the browser does not send our cookie with requests from its pages.
    const isAllowed = pageOrigin === origin ? this.#isFromOurBrowser(request) : this.#isForUs(request);
    const page = this.#findPage(ticket);
    if (!isAllowed || request.url !== linkPath || request.headers.origin !== pageOrigin || !page) {
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
      return;
    }
    this.#links.handleUpgrade(request, socket, head, (link) => page.connect(link));
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // `#reply` fails only if the file cannot be read, so the answer is "not found".
    const { status, type, body } = await this.#reply(request).catch((): Reply => ({ status: 404 }));
    response.writeHead(status, {
      ...(type && { 'content-type': type }),
      // Lets the browser keep files whose names contain a hash. For a script, the browser also keeps the compiled code,
      // so that the page starts faster.
      'cache-control':
        status === 200 && request.url?.startsWith(assetsPath) ? 'max-age=31536000, immutable' : 'no-cache',
      'cross-origin-resource-policy': 'same-origin',
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
    });
    response.end(body);
  }

  async #reply(request: IncomingMessage): Promise<Reply> {
    const { icon, origin } = this.#options;
    const pagesDir = resolve(this.#options.pagesDir);
    const { pathname } = new URL(request.url ?? '/', origin);
    const isBlank = pathname === blankPath;
    // The browser shows the page's icon as the icon of the window.
    const isIcon = pathname === '/favicon.ico' && icon !== undefined;
    // The blank page and the icon need no cookie, because the browser can open its first window before it has the cookie.
    const isAllowed = isBlank || isIcon ? this.#isForUs(request) : this.#isFromOurBrowser(request);
    if (!isAllowed) return { status: 403 };
    if (request.method !== 'GET') return { status: 405 };

    if (isBlank) return { status: 200, type: contentTypes['.html'], body: await this.#writeBlankPage() };
    const file = isIcon ? icon : join(pagesDir, decodeURIComponent(pathname));
    if (file !== icon && !file.startsWith(pagesDir + sep)) return { status: 404 };
    return { status: 200, type: contentTypes[extname(file)] ?? 'application/octet-stream', body: await readFile(file) };
  }

  async #writeBlankPage(): Promise<string> {
    const { name, appearanceScript } = this.#options;
    const appearance = appearanceScript
      ? `<script>${await readFile(appearanceScript, 'utf8')}</script>`
      : '<meta name="color-scheme" content="light dark">';
    return `<title>${name}</title><style>:root { background: Canvas }</style>${appearance}`;
  }

  #isFromOurBrowser(request: IncomingMessage): boolean {
    const { name, value } = this.cookie;
    return this.#isForUs(request) && (request.headers.cookie ?? '').split(/; */).includes(`${name}=${value}`);
  }

  #isForUs(request: IncomingMessage): boolean {
    return request.headers.host === new URL(this.#options.origin).host;
  }
}
