import { readBody } from '../utils/index.ts';

const TIME_LIMIT_MS = 30_000;
const SIZE_LIMIT = 1024 * 1024;

export interface HttpAnswer {
  status: number;
  headers: Headers;
  text: string;
}

/**
 * Sends one request, with limits for time and size. Does not follow redirects, because a redirect could send secrets to
 * another server.
 */
export async function send(url: string, init: RequestInit, timeLimit = TIME_LIMIT_MS): Promise<HttpAnswer> {
  const timeout = AbortSignal.timeout(timeLimit);
  const signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout;
  try {
    const response = await fetch(url, { ...init, redirect: 'manual', signal });
    return { status: response.status, headers: response.headers, text: await readText(response) };
  } catch (error) {
    init.signal?.throwIfAborted();
    // Do not remove `timeout` here: this use keeps it alive. Node drops a timeout signal that only a combined signal
    // refers to.
    if (timeout.aborted) throw new Error('Request timeout');
    throw new Error(networkReasonOf(error), { cause: error });
  }
}

async function readText(response: Response): Promise<string> {
  if (response.headers.get('content-type')?.startsWith('text/event-stream')) {
    await response.body?.cancel(); // An event stream never ends.
    return '';
  }
  return (await readBody(response, SIZE_LIMIT)).toString();
}

/**
 * Returns the reason of a network error, because the message of `fetch` does not say it. The reason is the message of
 * `cause`, or its code if that message is empty.
 */
export function networkReasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { cause } = error;
  return (cause instanceof Error && (cause.message || ('code' in cause && String(cause.code)))) || error.message;
}
