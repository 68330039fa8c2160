import type { ApiSourceConfig } from '@zorva-agent/core';
import { isMultiHeaderCredential, type ApiCredential } from '../../auth/index.ts';
import { createRedactor } from '../../utils/index.ts';

export interface ApiAccess {
  api: ApiSourceConfig;
  credential: ApiCredential | null;
}

export interface ApiRequest {
  method: string;
  /** Absent means the base address itself. */
  path?: string;
  /** The query of a GET, the body of any other. */
  params?: Record<string, unknown>;
  headers?: Record<string, string>;
}

export class RequestTimeout extends Error {}

const MAX_REDIRECTS = 20;

/** The time limit, in milliseconds, is for the head of the answer. The signal also ends the reading of its body. */
export async function sendApiRequest(
  access: ApiAccess,
  request: ApiRequest,
  signal: AbortSignal,
  timeLimit: number,
): Promise<Response> {
  signal.throwIfAborted();
  const ending = new AbortController();
  signal.addEventListener('abort', () => ending.abort(signal.reason), { once: true });
  const timer = setTimeout(() => ending.abort(new RequestTimeout()), timeLimit);
  try {
    return await followRedirects(access, request, ending.signal);
  } finally {
    clearTimeout(timer);
  }
}

export function buildUrl({ api, credential }: ApiAccess, { method, path, params = {} }: ApiRequest): string {
  // Cut off, because a "#" that is escaped below would make the host of "https://shop.example#@other.example" a user name.
  const base = api.baseUrl.replace(/#.*/s, '');
  // Joined as texts: resolved against the base, a path could name another host.
  const address = path === undefined ? base : base.replace(/\/$/, '') + path.replace(/^\/?/, '/');
  const isKeyInQuery = api.authType === 'query' && typeof credential === 'string';
  const pairs = Object.entries(method === 'GET' ? params : {})
    .filter(([, value]) => value !== null && value !== undefined)
    .map(([name, value]): [string, string] => [name, typeof value === 'string' ? value : JSON.stringify(value)]);
  const query = [
    isKeyInQuery && `${queryParamOf(api)}=${encodeURIComponent(credential)}`,
    new URLSearchParams(pairs).toString(),
  ]
    .filter(Boolean)
    .join('&');
  // Nothing behind a "#" would be sent.
  return address.replaceAll('#', '%23') + (query && (address.includes('?') ? '&' : '?') + query);
}

/** APIs repeat a key in their errors and links, and `fetch` quotes a header that it refuses. */
export function redactorOf({ credential }: Pick<ApiAccess, 'credential'>): (text: string) => string {
  if (credential === null) return createRedactor([]);
  if (typeof credential === 'string') return createRedactor([credential]);
  if (isMultiHeaderCredential(credential)) return createRedactor(Object.values(credential));
  const { username, password } = credential;
  // Some APIs take their key as the name. A person's name or address is in many an answer, and must stay.
  const isNameSecret = !password || /^[^@\s]{16,}$/.test(username);
  return createRedactor([encodeBasic(username, password), password, isNameSecret ? username : '']);
}

/** `fetch` would take every header but `Authorization` along to another host. */
async function followRedirects(access: ApiAccess, request: ApiRequest, signal: AbortSignal): Promise<Response> {
  let { method } = request;
  let url = new URL(buildUrl(access, request));
  let headers = buildHeaders(access, request);
  let body = method !== 'GET' && Object.keys(request.params ?? {}).length > 0 ? JSON.stringify(request.params) : null;
  const { origin } = url;
  for (let count = 0; count <= MAX_REDIRECTS; count++) {
    const response = await fetch(url, { method, headers, body, signal, redirect: 'manual' });
    const { status } = response;
    const location = response.headers.get('location');
    if (location === null || ![301, 302, 303, 307, 308].includes(status)) return response;
    await response.body?.cancel();

    url = new URL(location, url);
    if (!/^https?:$/.test(url.protocol)) throw new Error(`Redirected to an address of the kind ${url.protocol}`);
    if (status === 303 ? method !== 'HEAD' : status < 303 && method === 'POST') [method, body] = ['GET', null];
    if (url.origin === origin) continue;
    headers = new Headers(body === null ? {} : { 'content-type': 'application/json' });
    // A server may hand the whole query on. Any other is left as it is written: it may be signed.
    const name = queryParamOf(access.api);
    if (url.searchParams.getAll(name).some((value) => value === access.credential)) url.searchParams.delete(name);
  }
  throw new Error('Too many redirects');
}

function buildHeaders(access: ApiAccess, request: ApiRequest): Headers {
  const headers = new Headers({ 'content-type': 'application/json' });
  for (const layer of [access.api.defaultHeaders, request.headers, credentialHeaders(access)]) {
    for (const [name, value] of Object.entries(layer ?? {})) headers.set(name, value);
  }
  return headers;
}

function credentialHeaders({ api, credential }: ApiAccess): Record<string, string> {
  const { authType, authScheme = 'Bearer', headerName } = api;
  if (!credential) return {};
  if (typeof credential === 'string') {
    if (authType === 'header') return { [headerName || 'x-api-key']: credential };
    return authType === 'bearer' ? { authorization: authScheme ? `${authScheme} ${credential}` : credential } : {};
  }
  if (isMultiHeaderCredential(credential)) return authType === 'header' ? credential : {};
  return authType === 'basic'
    ? { authorization: `Basic ${encodeBasic(credential.username, credential.password)}` }
    : {};
}

function encodeBasic(username: string, password: string): string {
  return Buffer.from(`${username}:${password}`).toString('base64');
}

function queryParamOf({ queryParam }: ApiSourceConfig): string {
  return queryParam || 'api_key';
}
