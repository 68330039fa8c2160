import { createServer, type Server } from 'node:http';
import { hasCode } from '@zorva-agent/core/utils';
import { generateCallbackPage } from './callback-page.ts';

const TIME_LIMIT_MS = 10 * 60_000;

/**
 * The redirect addresses that the application may use at a provider. The path is registered with the provider; most
 * providers accept any port.
 */
interface CallbackAddress {
  path: string;
  firstPort: number;
  lastPort: number;
  /** The error text when none of the ports is free. */
  portsTaken: string;
}

const USUAL_ADDRESS: CallbackAddress = {
  path: '/callback',
  firstPort: 6477,
  lastPort: 6576,
  portsTaken: 'No available port found in range 6477-6576',
};

interface CallbackServerOptions {
  /**
   * The state that the sign-in sent to the provider. A callback with another state is refused, and the sign-in
   * continues.
   */
  state: string;
  /**
   * The expected authorization server. A callback that names another server in `iss` ends the sign-in, because the code
   * of one server must not be sent to another.
   */
  issuer?: string;
  /** The browser's last page shows this link, which leads back to the application. */
  deeplinkUrl?: string;
  address?: CallbackAddress;
}

export interface OAuthCallbackResult {
  /**
   * The query fields of the callback: `code`, or `error` and `error_description`, and any others that the provider
   * sent.
   */
  query: Record<string, string>;
}

export interface OAuthCallbackServer {
  port: number;
  /** "http://localhost:<port><path>" */
  redirectUri: string;
  /** Rejects when the sign-in is closed, or when no callback arrives within 10 minutes. */
  promise: Promise<OAuthCallbackResult>;
  /** Ends a waiting sign-in with "OAuth flow cancelled". Does nothing if the sign-in has ended. */
  close(): void;
}

/** Starts a server on this machine that receives the provider's callback from the browser. */
export async function createCallbackServer({
  state,
  issuer,
  deeplinkUrl,
  address = USUAL_ADDRESS,
}: CallbackServerOptions): Promise<OAuthCallbackServer> {
  const { port, servers } = await bindFirstFree(address);
  const cancelled = new AbortController();
  const end = (reason: string) => cancelled.abort(new Error(reason));
  const timer = setTimeout(end, TIME_LIMIT_MS, 'OAuth timeout - no callback received');

  const promise = new Promise<OAuthCallbackResult>((resolve, reject) => {
    cancelled.signal.addEventListener('abort', () => reject(cancelled.signal.reason));
    for (const server of servers) {
      server.on('error', reject);
      server.on('request', (request, response) => {
        const [, path, search] = /^([^?]*)(.*)$/s.exec(request.url ?? '') ?? [];
        const query = Object.fromEntries(new URLSearchParams(search));
        response.setHeader('Connection', 'close');
        response.setHeader('Content-Type', 'text/html; charset=utf-8');
        if (path !== address.path) {
          response.writeHead(404).end('Not found');
        } else if (query.state !== state) {
          response.writeHead(400).end(generateCallbackPage(REFUSED));
        } else if (issuer !== undefined && query.iss !== undefined && query.iss !== issuer) {
          response.once('close', () => reject(new Error('OAuth issuer mismatch')));
          response.writeHead(400).end(generateCallbackPage(FROM_ANOTHER));
        } else {
          response.once('close', () => resolve({ query }));
          response.end(generateCallbackPage(pageOf(query, deeplinkUrl)));
        }
      });
    }
  });

  const stop = () => {
    clearTimeout(timer);
    for (const server of servers) server.close().closeAllConnections();
  };
  promise.then(stop, stop);
  return {
    port,
    redirectUri: `http://localhost:${port}${address.path}`,
    promise,
    close: () => end('OAuth flow cancelled'),
  };
}

/**
 * The page for a callback that belongs to no running sign-in. Another program sent it, or it comes from an earlier
 * sign-in.
 */
const REFUSED = {
  title: 'Security Error',
  isSuccess: false,
  errorDetail: 'State mismatch - possible CSRF attack. This page belongs to no sign-in that is under way.',
};

const FROM_ANOTHER = {
  title: 'Security Error',
  isSuccess: false,
  errorDetail: 'Issuer mismatch - the answer comes from another server than the one that was asked.',
};

function pageOf({ code, error, error_description }: Record<string, string>, deeplinkUrl?: string) {
  if (code && !error) return { title: 'Authorization Complete', isSuccess: true, deeplinkUrl };
  const errorDetail = error_description || error || 'No authorization code received.';
  return { title: 'Authorization Failed', isSuccess: false, errorDetail };
}

async function bindFirstFree({ firstPort, lastPort, portsTaken }: CallbackAddress) {
  for (let port = firstPort; port <= lastPort; port++) {
    const servers = await tryBind(port);
    if (servers) return { port, servers };
  }
  throw new Error(portsTaken);
}

/**
 * Listens at both the IPv4 and the IPv6 address of "localhost". If one of the two stayed free, another program could
 * listen there and receive the code. Returns null if the port is in use at either address.
 */
async function tryBind(port: number): Promise<Server[] | null> {
  const servers: Server[] = [];
  try {
    for (const host of ['127.0.0.1', '::1']) servers.push(await listen(port, host));
  } catch (error) {
    // This machine has no IPv6, so the IPv4 server is enough.
    if (servers.length === 1 && hasCode(error, 'EADDRNOTAVAIL', 'EAFNOSUPPORT')) return servers;
    for (const server of servers) server.close();
    // On Windows, EACCES means that the system has reserved the port.
    if (hasCode(error, 'EADDRINUSE', 'EACCES')) return null;
    throw error;
  }
  return servers;
}

function listen(port: number, host: string): Promise<Server> {
  const server = createServer();
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(port, host, () => resolve(server));
  });
}
