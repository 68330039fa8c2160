import { readBody } from '../utils/index.ts';

const TIME_LIMIT_MS = 30_000;
const SIZE_LIMIT = 1024 * 1024;

export interface HttpAnswer {
  status: number;
  headers: Headers;
  text: string;
}

/** One request, within a limit for time and size. Follows no redirect, which could carry secrets elsewhere. */
export async function send(url: string, init: RequestInit, timeLimit = TIME_LIMIT_MS): Promise<HttpAnswer> {
  const timeout = AbortSignal.timeout(timeLimit);
  const signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout;
  try {
    const response = await fetch(url, { ...init, redirect: 'manual', signal });
    return { status: response.status, headers: response.headers, text: await readText(response) };
  } catch (error) {
    init.signal?.throwIfAborted();
    // Asking it also keeps it: Node forgets a time limit that only a combined signal knows.
    if (timeout.aborted) throw new Error('Request timeout');
    throw new Error(networkReasonOf(error), { cause: error });
  }
}

async function readText(response: Response): Promise<string> {
  if (response.headers.get('content-type')?.startsWith('text/event-stream')) {
    await response.body?.cancel(); // has no end
    return '';
  }
  return (await readBody(response, SIZE_LIMIT)).toString();
}

/** `fetch` says only that it failed; its cause has no text when every address of a host refuses. */
export function networkReasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { cause } = error;
  return (cause instanceof Error && (cause.message || ('code' in cause && String(cause.code)))) || error.message;
}
