import { isWebPage, reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { safeJsonParse } from '../utils/index.ts';
import { optional } from '../validation/index.ts';
import { send, type HttpAnswer } from './http.ts';

const MESSAGE_LIMIT = 500;

export interface ProviderRequest {
  /** The beginning of the error text, such as "Token exchange failed". */
  failure: string;
  /** Sent with POST: `URLSearchParams` as a form, anything else as JSON. Without a body the request is a GET. */
  body?: URLSearchParams | Record<string, unknown>;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

export interface TokenAnswer {
  accessToken: string;
  refreshToken?: string;
  /** In milliseconds since the epoch. Missing if the provider gives no lifetime. */
  expiresAt?: number;
  tokenType?: string;
  idToken?: string;
  scope?: string;
}

/** Thrown if the provider answered with a refusal. A provider that cannot be reached causes an ordinary `Error`. */
export class ProviderError extends Error {
  /** Missing if the provider sent the error with a success status. */
  readonly status: number | undefined;
  /** The provider's error code, such as "invalid_grant". */
  readonly code: string | undefined;

  constructor(message: string, status?: number, code?: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/**
 * Sends a request to a provider, with a limit of 30 seconds, and returns the JSON of the answer. An error status throws
 * "<failure>: <status> - <message>". Secrets that were sent are removed from the message.
 */
export async function requestJson(url: string, request: ProviderRequest): Promise<unknown> {
  const { status, text } = await ask(url, request);
  const answer = parse(text);
  if (status < 200 || status > 299) {
    throw toProviderError(request, answer, isWebPage(text) ? 'the answer is a web page' : text, status);
  }
  // The message omits the answer's text, because it may contain a token.
  if (answer === undefined) throw new Error(`${request.failure}: the answer is not JSON`);
  return answer;
}

/** Like `requestJson`, for an answer that contains tokens. */
export async function requestTokens(url: string, request: ProviderRequest): Promise<TokenAnswer> {
  const answer = await requestJson(url, request);
  const tokens = toTokens(answer);
  if (tokens) return tokens;
  throw toProviderError(request, answer, 'the answer has no access token');
}

const optionalText = optional(z.string().min(1));
const tokenSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: optionalText,
  expires_in: optional(z.coerce.number().positive()),
  token_type: optionalText,
  id_token: optionalText,
  scope: optionalText,
});

/** Reads the tokens from a provider's answer. Returns null if there is no access token. */
export function toTokens(answer: unknown): TokenAnswer | null {
  const { data } = tokenSchema.safeParse(answer);
  if (!data) return null;
  return {
    accessToken: data.access_token,
    refreshToken: data.refresh_token,
    expiresAt: data.expires_in && Date.now() + data.expires_in * 1000,
    tokenType: data.token_type,
    idToken: data.id_token,
    scope: data.scope,
  };
}

async function ask(url: string, { failure, body, headers, signal }: ProviderRequest): Promise<HttpAnswer> {
  const isForm = body instanceof URLSearchParams;
  const contentType = isForm ? 'application/x-www-form-urlencoded' : 'application/json';
  try {
    return await send(url, {
      method: body ? 'POST' : 'GET',
      headers: { Accept: 'application/json', ...(body && { 'Content-Type': contentType }), ...headers },
      body: isForm ? body.toString() : body && JSON.stringify(body),
      signal,
    });
  } catch (error) {
    signal?.throwIfAborted();
    throw new Error(`${failure}: ${reasonOf(error)}`, { cause: error });
  }
}

function parse(text: string): unknown {
  try {
    return safeJsonParse(text);
  } catch {
    return undefined;
  }
}

const refusalSchema = z.object({ error: z.unknown().optional(), error_description: optionalText });

/** `text` is the message for an answer without an error field. */
function toProviderError(request: ProviderRequest, answer: unknown, text: string, status?: number): ProviderError {
  const { error, error_description } = refusalSchema.safeParse(answer).data ?? {};
  const code = typeof error === 'string' ? withoutSecrets(error, request) : undefined;
  const reason = error_description || code || (error ? JSON.stringify(error) : text);
  const message = `${status ? `${status} - ` : ''}${withoutSecrets(reason, request)}`;
  return new ProviderError(`${request.failure}: ${message}`, status, code);
}

const SECRET_FIELDS = ['code', 'code_verifier', 'refresh_token', 'client_secret', 'device_code', 'subject_token'];

/** Removes the secrets that were sent, because some providers repeat them in their message. */
function withoutSecrets(message: string, { body = {}, headers = {} }: ProviderRequest): string {
  const fields = new Map<string, unknown>(body instanceof URLSearchParams ? body : Object.entries(body));
  let shown = message;
  for (const secret of [...SECRET_FIELDS.map((name) => fields.get(name)), headers.Authorization?.split(' ')[1]]) {
    if (typeof secret !== 'string' || !secret) continue;
    shown = shown.replaceAll(secret, '…').replaceAll(encodeURIComponent(secret), '…');
  }
  return shown.slice(0, MESSAGE_LIMIT);
}
