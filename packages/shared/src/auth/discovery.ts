import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { cutText, isLoopback, safeJsonParse } from '../utils/index.ts';
import { optional } from '../validation/index.ts';
import { send, type HttpAnswer } from './http.ts';
import { isUrlSafeToFetch, leadsInside } from './url-safety.ts';

// Finds the sign-in addresses of an MCP server. The MCP server names its authorization server (RFC 9728), which lists
// its endpoints (RFC 8414). If the MCP server names none, its own host is asked for the endpoints.

const WELL_KNOWN = '/.well-known/oauth-authorization-server';
const MAX_REDIRECTS = 5;
/** Short, because a server without sign-in metadata may never answer. */
const DISCOVERY_TIMEOUT_MS = 5000;

const metadataSchema = z.object({
  issuer: optional(z.string()),
  authorization_endpoint: z.string(),
  token_endpoint: z.string(),
  registration_endpoint: optional(z.string().min(1)),
});

export interface OAuthMetadata extends z.infer<typeof metadataSchema> {
  issuer: string;
  /**
   * Identifies the MCP server to the authorization server (RFC 8707), so that the tokens are valid only for this MCP
   * server.
   */
  resource: string;
}

const protectedResourceSchema = z.object({
  resource: z.string(),
  authorization_servers: z.array(z.string()).optional(),
});

interface Discovery {
  mcpUrl: URL;
  log: (line: string) => void;
  signal?: AbortSignal;
  /** The identifier that the MCP server gives for itself. */
  resource?: string;
  /** Why the first unsafe address was rejected. */
  refusal?: string;
}

/** Throws if no metadata is found. `log` receives a line for each step. */
export async function discoverOAuthMetadata(
  mcpUrl: string,
  log: (line: string) => void,
  signal?: AbortSignal,
): Promise<OAuthMetadata> {
  if (!URL.canParse(mcpUrl)) throw new Error(`Invalid MCP URL: ${publicPart(mcpUrl)}`);
  log(`Discovering OAuth metadata for ${publicPart(mcpUrl)}`);
  const discovery: Discovery = { mcpUrl: new URL(mcpUrl), log, signal };
  const { origin, pathname } = discovery.mcpUrl;
  const metadata =
    (await discoverViaProtectedResource(discovery)) ??
    (await tryFetchAuthServerMetadata(discovery, origin + WELL_KNOWN, origin)) ??
    (await tryFetchAuthServerMetadata(discovery, origin + WELL_KNOWN + pathname, origin + pathname));
  if (metadata) return metadata;
  const reason = discovery.refusal ? `. ${discovery.refusal}` : '';
  throw new Error(`No OAuth metadata found for ${publicPart(mcpUrl)}${reason}`);
}

/** Removes the query and the user name, which may contain a key. */
export function publicPart(url: string): string {
  return url.replace(/[?#].*/s, '').replace(/\/\/[^/]*@/, '//');
}

async function discoverViaProtectedResource(discovery: Discovery): Promise<OAuthMetadata | null> {
  discovery.log('  Trying RFC 9728 protected resource discovery...');
  try {
    const server = await findAuthorizationServer(discovery, await findHint(discovery));
    discovery.log('  ✓ Found authorization server');
    const { origin, pathname } = new URL(server);
    // If the server's address has a path, the metadata is either below that path or, as the standard says, at the
    // host's root.
    return (
      (await tryFetchAuthServerMetadata(discovery, server + WELL_KNOWN, server)) ??
      (pathname === '/' ? null : await tryFetchAuthServerMetadata(discovery, origin + WELL_KNOWN + pathname, server))
    );
  } catch (error) {
    discovery.signal?.throwIfAborted();
    discovery.log(`  ✗ ${reasonOf(error)}`);
    return null;
  }
}

/**
 * Sends a request without a token. The server refuses it, and its answer names the address of the metadata. Returns
 * that address.
 */
async function findHint(discovery: Discovery): Promise<string> {
  let answer = await follow(discovery, discovery.mcpUrl, 'HEAD', DISCOVERY_TIMEOUT_MS);
  if (answer.status === 405) {
    discovery.log('  HEAD not supported, trying GET...');
    answer = await follow(discovery, discovery.mcpUrl, 'GET', DISCOVERY_TIMEOUT_MS);
  }
  if (answer.status !== 401) throw new Error(`Expected 401, got ${answer.status}`);
  const header = answer.headers.get('www-authenticate') ?? '';
  const [, quoted, apostrophed] = /\bresource_metadata\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(header) ?? [];
  const hint = quoted ?? apostrophed;
  if (!hint) throw new Error('No resource_metadata in WWW-Authenticate header');
  await refuseUnsafe(discovery, hint, 'resource_metadata URL');
  discovery.log('  Found resource_metadata hint');
  return hint;
}

/** Returns the first authorization server that the metadata lists. */
async function findAuthorizationServer(discovery: Discovery, url: string): Promise<string> {
  discovery.log('  Fetching protected resource metadata...');
  const { status, text } = await follow(discovery, new URL(url), 'GET', DISCOVERY_TIMEOUT_MS);
  if (!isSuccess(status)) throw new Error(`${status} at metadata endpoint`);
  const { data } = protectedResourceSchema.safeParse(safeJsonParse(text));
  if (!data) throw new Error('Invalid protected resource metadata format');
  discovery.resource = data.resource;
  const server = data.authorization_servers?.[0];
  if (!server) throw new Error('No authorization_servers in protected resource metadata');
  await refuseUnsafe(discovery, server, 'authorization server URL');
  return server.replace(/\/$/, '');
}

/** `server` is the expected issuer. Metadata of any other issuer is refused. */
async function tryFetchAuthServerMetadata(
  discovery: Discovery,
  url: string,
  server: string,
): Promise<OAuthMetadata | null> {
  const { log, signal } = discovery;
  log(`  Trying: ${url}`);
  try {
    const { status, text } = await follow(discovery, new URL(url), 'GET');
    if (!isSuccess(status)) throw new Error(`${status} at ${url}`);
    const { data } = metadataSchema.safeParse(safeJsonParse(text));
    if (!data) throw new Error(`Invalid metadata at ${url} (missing required fields)`);
    const { issuer = server } = data;
    if (!isSameAddress(issuer, server))
      refuse(discovery, `Invalid metadata at ${url} (the issuer is ${cutText(issuer, 200)})`);
    const endpoints = [data.authorization_endpoint, data.token_endpoint, data.registration_endpoint];
    if (!endpoints.every((endpoint) => endpoint === undefined || isSecure(endpoint, discovery.mcpUrl))) {
      refuse(discovery, `Invalid metadata at ${url} (endpoints must use HTTPS)`);
    }
    log(`  ✓ Found OAuth metadata at ${url}`);
    return { ...data, issuer, resource: resourceOf(discovery) };
  } catch (error) {
    signal?.throwIfAborted();
    log(`  ✗ ${reasonOf(error)}`);
    return null;
  }
}

/**
 * Returns the identifier that the MCP server gives for itself, if it is on the server's own host. Otherwise returns the
 * server's address. A malicious server could name another host, and would then receive tokens that are valid for that
 * host.
 */
function resourceOf({ mcpUrl, resource = '' }: Discovery): string {
  const isOwnName = URL.canParse(resource) && new URL(resource).origin === mcpUrl.origin;
  return isOwnName ? resource : mcpUrl.origin + mcpUrl.pathname;
}

/** Ignores a slash at the end, because many servers write it in one place and omit it in another. */
function isSameAddress(...addresses: [string, string]): boolean {
  const [one, other] = addresses.map((address) => URL.canParse(address) && new URL(address).href.replace(/\/$/, ''));
  return one !== false && one === other;
}

/** Tokens must be encrypted on their way, unless they stay on this machine. */
function isSecure(endpoint: string, mcpUrl: URL): boolean {
  if (!URL.canParse(endpoint)) return false;
  const url = new URL(endpoint);
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopback(url) && isLoopback(mcpUrl));
}

/**
 * Follows redirects itself, so that it can check each address: only the MCP server's own host or a safe address is
 * allowed.
 */
async function follow(discovery: Discovery, url: URL, method: 'GET' | 'HEAD', timeLimit?: number): Promise<HttpAnswer> {
  let address = url;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    // Omits the user name and password, because `fetch` refuses an address that contains them.
    const target = address.origin + address.pathname + address.search;
    const answer = await send(target, { method, signal: discovery.signal }, timeLimit);
    const location = answer.headers.get('location');
    if (answer.status < 300 || answer.status > 399 || !location) return answer;
    address = new URL(location, address);
    if (address.origin !== discovery.mcpUrl.origin) await refuseUnsafe(discovery, address.href, 'redirect');
  }
  throw new Error('Too many redirects');
}

async function refuseUnsafe(discovery: Discovery, url: string, what: string): Promise<void> {
  const safety = isUrlSafeToFetch(url);
  if (!safety.safe) refuse(discovery, `Unsafe ${what} rejected: ${safety.reason}`);
  // Only an MCP server that is itself inside the private network may name an address in that network.
  if ((await leadsInside(new URL(url))) && !(await leadsInside(discovery.mcpUrl))) {
    refuse(discovery, `Unsafe ${what} rejected: Private IP range not allowed`);
  }
}

function refuse(discovery: Discovery, reason: string): never {
  discovery.refusal ??= reason;
  throw new Error(reason);
}

function isSuccess(status: number): boolean {
  return status >= 200 && status <= 299;
}
