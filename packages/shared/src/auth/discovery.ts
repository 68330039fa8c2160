import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { cutText, safeJsonParse } from '../utils/index.ts';
import { optional } from '../validation/index.ts';
import { send, type HttpAnswer } from './http.ts';
import { isLoopback, isUrlSafeToFetch, leadsInside } from './url-safety.ts';

// Finds where people sign in to an MCP server. The server names its authorization server (RFC 9728), and that one names
// its endpoints (RFC 8414). For a server that names none, its own host is asked for them.

const WELL_KNOWN = '/.well-known/oauth-authorization-server';
const MAX_REDIRECTS = 5;
/** For what many servers do not have. */
const DISCOVERY_TIMEOUT_MS = 5000;

const metadataSchema = z.object({
  issuer: optional(z.string()),
  authorization_endpoint: z.string(),
  token_endpoint: z.string(),
  registration_endpoint: optional(z.string().min(1)),
});

export interface OAuthMetadata extends z.infer<typeof metadataSchema> {
  issuer: string;
  /** The MCP server, as the authorization server knows it (RFC 8707). The tokens are for no other one. */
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
  /** The name that the server has for itself. */
  resource?: string;
  /** Why the first address that is not safe was not taken. */
  refusal?: string;
}

/** Fails when nothing was found. `log` is told each step. */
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

/** The query of an address, or the part before its host, may hold a key. */
export function publicPart(url: string): string {
  return url.replace(/[?#].*/s, '').replace(/\/\/[^/]*@/, '//');
}

async function discoverViaProtectedResource(discovery: Discovery): Promise<OAuthMetadata | null> {
  discovery.log('  Trying RFC 9728 protected resource discovery...');
  try {
    const server = await findAuthorizationServer(discovery, await findHint(discovery));
    discovery.log('  ✓ Found authorization server');
    const { origin, pathname } = new URL(server);
    // One that has a path of its own may have the document below it, or, by the book, at the host's root.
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

/** A server that is asked without a token says where its metadata is. */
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

/** The first one that the protected resource metadata names. */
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

/** `server` is the authorization server that is asked. It speaks for no other one. */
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

/** A server could name another one as itself, and so get tokens that are good there. */
function resourceOf({ mcpUrl, resource = '' }: Discovery): string {
  const isOwnName = URL.canParse(resource) && new URL(resource).origin === mcpUrl.origin;
  return isOwnName ? resource : mcpUrl.origin + mcpUrl.pathname;
}

/** Many servers write a slash at the end in one place and leave it out in another. */
function isSameAddress(...addresses: [string, string]): boolean {
  const [one, other] = addresses.map((address) => URL.canParse(address) && new URL(address).href.replace(/\/$/, ''));
  return one !== false && one === other;
}

/** Tokens travel encrypted, or stay on this machine. */
function isSecure(endpoint: string, mcpUrl: URL): boolean {
  if (!URL.canParse(endpoint)) return false;
  const url = new URL(endpoint);
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopback(url) && isLoopback(mcpUrl));
}

/** Goes through redirects by hand: each one leads to the MCP server's own host, or to an address that is safe to ask. */
async function follow(discovery: Discovery, url: URL, method: 'GET' | 'HEAD', timeLimit?: number): Promise<HttpAnswer> {
  let address = url;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    // Without a user name and password, which `fetch` refuses.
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
  // A company's server may name another one inside the company.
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
