import { isWebPage, reasonOf } from '@zorva-agent/core/utils';
import { fitsInHeader, readBody, withoutSecrets } from '@zorva-agent/shared/utils';
import * as z from 'zod';

// Test requests, which show whether an address and a key work. If one fails, it throws an error whose message is shown
// to the user.

export interface Endpoint {
  address: string;
  key: string | null;
}

/**
 * Returns a message for the user if it recognises why the server has refused a request. `reason` contains the status
 * and the text of the response in lower case, such as "401 invalid key".
 */
export type Explain = (reason: string, model: string) => string | undefined;

/** The time limit for a whole test. It is long, because a model on the user's own computer may first have to be loaded. */
const TIME_LIMIT_MS = 60_000;
const SIZE_LIMIT = 16 * 1024 * 1024;

const FEW_TOKENS = 16; // the smallest number that all gateways accept
const TEST_TOOL = { name: 'test_tool', description: 'Test tool for validation' };
const NO_INPUT = { type: 'object', properties: {} };

const MODEL_LIST_REFUSALS: Record<number, string> = {
  401: 'Invalid API key',
  403: 'API key does not have permission to access this resource',
  404: 'API endpoint not found. Check the base URL.',
  429: 'Rate limit exceeded. Please try again.',
};

const modelList = z.object({ data: z.array(z.object({ id: z.string().catch('') })) });
const refusal = z.object({
  error: z.union([z.string(), z.object({ message: z.string() }).transform((e) => e.message)]),
});

/**
 * Asks each model for a few tokens. The test request offers a tool and has the key in the same header as the requests
 * of a conversation. So the test fails if a conversation would fail.
 */
export function probeMessages(endpoint: Endpoint, models: string[], explain: Explain): Promise<void> {
  const headers = { 'anthropic-version': '2023-06-01', 'x-api-key': endpoint.key ?? '' };
  const tool = { ...TEST_TOOL, input_schema: NO_INPUT };
  const messages = [{ role: 'user', content: 'hi' }];
  return probeModels(endpoint, models, explain, '/v1/messages', headers, {
    max_tokens: FEW_TOKENS,
    messages,
    tools: [tool],
  });
}

/** Does the same as `probeMessages`, but with the API that Codex uses. */
export function probeResponses(endpoint: Endpoint, models: string[], explain: Explain): Promise<void> {
  const tool = { type: 'function', ...TEST_TOOL, parameters: NO_INPUT };
  return probeModels(endpoint, models, explain, '/v1/responses', bearer(endpoint), {
    max_output_tokens: FEW_TOKENS,
    store: false,
    input: 'hi',
    tools: [tool],
  });
}

async function probeModels(
  endpoint: Endpoint,
  models: string[],
  explain: Explain,
  path: string,
  headers: Record<string, string>,
  question: object,
): Promise<void> {
  const signal = AbortSignal.timeout(TIME_LIMIT_MS);
  const unreachable = 'Cannot connect to API server. Check the URL and ensure the server is running.';
  for (const model of models) {
    const { response, body } = await ask(endpoint, path, unreachable, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify({ model, ...question }),
      signal,
    });
    const isPage = isWebPage(body);
    const refused = readRefusal(body);
    if (response.ok && !isPage && !refused) continue;
    const said = isPage ? response.statusText : (refused ?? body);
    // A successful answer in HTML means that the API does not exist at this address, because web sites and some local
    // servers answer every path with a page.
    const lacksPath = response.ok && (isPage || /endpoint/i.test(said));
    const reason = lacksPath ? '404' : `${response.status} ${withoutKey(said, endpoint)}`;
    throw new Error(
      explain(reason.toLowerCase(), model) ?? `Model "${model}" failed validation: ${reason.slice(0, 300)}`,
    );
  }
}

/** Requests the list of models. Fails if one of the given models is not in the list. */
export async function probeModelList(endpoint: Endpoint, models: string[]): Promise<void> {
  const unreachable = 'Cannot connect to API server. Check the URL and your network connection.';
  const { response, body } = await ask(endpoint, '/v1/models', unreachable, {
    headers: { 'content-type': 'application/json', ...bearer(endpoint) },
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  });
  if (!response.ok) {
    const { status, statusText } = response;
    const said = withoutKey(readRefusal(body) ?? `API error: ${status} ${statusText}`, endpoint);
    throw new Error(MODEL_LIST_REFUSALS[status] ?? said.slice(0, 300));
  }
  if (models.length === 0) return;
  const listed = modelList.safeParse(parseJson(body)).data?.data;
  if (!listed) throw new Error('Failed to parse model list: the answer is no list of models');
  const missing = models.find((model) => !listed.some(({ id }) => id === model));
  if (missing) throw new Error(modelNotFound(missing));
}

function bearer({ key }: Endpoint): Record<string, string> {
  return key ? { authorization: `Bearer ${key}` } : {};
}

export function modelNotFound(model: string): string {
  return `Model "${model}" not found. Check the model name and try again.`;
}

async function ask(endpoint: Endpoint, path: string, unreachable: string, request: RequestInit) {
  if (!fitsInHeader(endpoint.key ?? '')) {
    throw new Error('APIキーに全角文字などの使えない文字が含まれています。もう一度入力してください。');
  }
  const url = endpoint.address.replace(/\/$/, '') + path;
  let answer: { response: Response; body: string };
  try {
    // Follows no redirect, because the new address would receive the key.
    const response = await fetch(url, { ...request, redirect: 'manual' });
    answer = { response, body: (await readBody(response, SIZE_LIMIT)).toString() };
  } catch (error) {
    if (request.signal?.aborted) throw new Error(`サーバーが ${TIME_LIMIT_MS / 1000} 秒以内に応答しませんでした。`);
    const reason = reasonOf(error);
    const isUnreachable = reason === 'fetch failed' || !URL.canParse(url);
    // Names the address, because the user may have typed it without "http://" or "https://".
    throw new Error(withoutKey(isUnreachable ? `${unreachable} (${endpoint.address})` : reason, endpoint));
  }
  const { status } = answer.response;
  if (status >= 300 && status < 400)
    throw new Error(`サーバーが別のアドレスに転送しています（${status}）。URL を確認してください。`);
  return answer;
}

function readRefusal(body: string): string | undefined {
  return refusal.safeParse(parseJson(body)).data?.error;
}

function parseJson(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return undefined; // the caller then reports an unexpected answer
  }
}

/**
 * Removes the key from a text, because some servers repeat a key that they refuse. Keeps a very short key, because it
 * could be a normal word of the text.
 */
function withoutKey(text: string, { key }: Endpoint): string {
  return withoutSecrets(key && key.length >= 8 ? text.replaceAll(key, '[REDACTED]') : text);
}
