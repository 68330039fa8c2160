import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { extname, join, resolve, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { largestFrame } from '../wire.ts';

/** The shortest path, because the browser titles a window by host and path until this page has loaded. */
const blankPath = '/';
const linkPath = '/~link';
const linkProtocol = 'shell';
/** The names of these files contain a hash of their content. */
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

export interface PageServerOptions {
  /** `http://<host>`: this server, as the browser sees it. */
  origin: string;
  /** The origin of the pages: this server, or a development server. */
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

/** A page that may have a link. */
interface LinkedPage {
  connect(socket: WebSocket): void;
}

/**
 * Serves the pages and their WebSockets on loopback, where every local process and every site in any browser can send
 * requests. So a request needs the right host, because other names can be made to lead here, and the cookie that the shell
 * has given only to its own browser. A WebSocket also needs the pages' origin and its page's ticket.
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

  /** Returns the port. */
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
    socket.on('error', () => {}); // the client has closed the connection; without a listener, this would end the process
    const { origin, pageOrigin } = this.#options;
    const ticket = request.headers['sec-websocket-protocol']?.split(/, */)[1] ?? '';
    // The pages of a development server are another site, for which the browser does not send the cookie.
    const isKnown = pageOrigin === origin ? this.#isFromOurBrowser(request) : this.#isForUs(request);
    const page = this.#findPage(ticket);
    if (!isKnown || request.url !== linkPath || request.headers.origin !== pageOrigin || !page) {
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
      return;
    }
    this.#links.handleUpgrade(request, socket, head, (link) => page.connect(link));
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // It fails only if the file cannot be read.
    const { status, type, body } = await this.#reply(request).catch((): Reply => ({ status: 404 }));
    response.writeHead(status, {
      ...(type && { 'content-type': type }),
      // With the files, the browser also stores their compiled code.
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
    // The browser uses the icon of a page for its window.
    const isIcon = pathname === '/favicon.ico' && icon !== undefined;
    // No cookie needed, because the browser can open its first window before it has the cookie.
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
