import type { ApiSourceConfig } from '@zorva-agent/core';
import { isMultiHeaderCredential, type ApiCredential } from '../../auth/index.ts';
import { createRedactor, fitsInHeader } from '../../utils/index.ts';

export interface ApiAccess {
  api: ApiSourceConfig;
  credential: ApiCredential | null;
}

export interface ApiRequest {
  method: string;
  /** If missing, the request goes to the base address itself. */
  path?: string;
  /** Sent as the query of a GET request, and as the body of any other. */
  params?: Record<string, unknown>;
  headers?: Record<string, string>;
}

export class RequestTimeout extends Error {}

const MAX_REDIRECTS = 20;

/**
 * Sends the request. `timeLimit` is in milliseconds and ends when the response's headers arrive. `signal` can cancel
 * the request and also the reading of the body.
 */
export async function sendApiRequest(
  access: ApiAccess,
  request: ApiRequest,
  signal: AbortSignal,
  timeLimit: number,
): Promise<Response> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(new RequestTimeout()), timeLimit);
  try {
    return await followRedirects(access, request, AbortSignal.any([signal, late.signal]));
  } finally {
    clearTimeout(timer);
  }
}

export function buildUrl({ api, credential }: ApiAccess, { method, path, params = {} }: ApiRequest): string {
  // Removes everything after "#". Otherwise the escaping below would turn "https://shop.example#@other.example" into an
  // address of other.example.
  const base = api.baseUrl.replace(/#.*/s, '');
  // Joins the texts. `new URL(path, base)` would let a path such as "//other.example" replace the host.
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
  // Escapes each "#", because `fetch` never sends the text after a "#".
  return address.replaceAll('#', '%23') + (query && (address.includes('?') ? '&' : '?') + query);
}

/**
 * Returns a function that removes the credential from texts. This is needed because APIs repeat the credential in their
 * errors and links, and `fetch` quotes a header that it refuses.
 */
export function redactorOf({ credential }: Pick<ApiAccess, 'credential'>): (text: string) => string {
  if (credential === null) return createRedactor([]);
  if (typeof credential === 'string') return createRedactor([credential]);
  if (isMultiHeaderCredential(credential)) return createRedactor(Object.values(credential));
  const { username, password } = credential;
  // Some APIs use a secret key as the user name. An ordinary name or e-mail address is not removed, because it may
  // occur in any answer.
  const isNameSecret = !password || /^[^@\s]{16,}$/.test(username);
  return createRedactor([encodeBasic(username, password), password, isNameSecret ? username : '']);
}

/**
 * Follows redirects itself, because `fetch` removes only the `Authorization` header when it is redirected to another
 * host. The key may be in a different header.
 */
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
    // Removes the key from the query, because the redirecting server may have copied it into the new address. An
    // address without the key is not changed, because its query may be signed.
    const name = queryParamOf(access.api);
    if (url.searchParams.getAll(name).some((value) => value === access.credential)) url.searchParams.delete(name);
  }
  throw new Error('Too many redirects');
}

function buildHeaders(access: ApiAccess, request: ApiRequest): Headers {
  const headers = new Headers({ 'content-type': 'application/json' });
  const secrets = credentialHeaders(access);
  if (!Object.values(secrets).every(fitsInHeader)) {
    throw new Error(
      'The stored credential contains a character that cannot be sent, such as a line break or a full-width letter. Ask the user to enter it again.',
    );
  }
  for (const layer of [access.api.defaultHeaders, request.headers, secrets]) {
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
