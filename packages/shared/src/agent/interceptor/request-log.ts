import { withoutSecrets } from '../../utils/index.ts';
import { debugLog } from './log.ts';

// Logs requests to the model, so that a developer can read or repeat them.

const SECRET_HEADERS = ['x-api-key', 'authorization', 'cookie', 'set-cookie'];
const MAX_BODY_LENGTH = 5000;

export function logRequest(url: string, request: RequestInit): void {
  debugLog(`→ REQUEST\n${withoutSecrets(toCurl(url, request))}`);
}

export async function logResponse(url: string, response: Response, milliseconds: number): Promise<void> {
  const { status, statusText, headers } = response;
  const isStream = headers.get('content-type')?.includes('text/event-stream');
  const body = isStream ? '[SSE stream - not logged]' : await response.clone().text();
  const isLong = body.length > MAX_BODY_LENGTH;
  const lines = [
    `← RESPONSE ${status} ${statusText} (${milliseconds}ms)`,
    `URL: ${url}`,
    `Headers: ${JSON.stringify(Object.fromEntries(maskHeaders(headers)))}`,
    isLong ? `Body (truncated to ${MAX_BODY_LENGTH} chars): ${body.slice(0, MAX_BODY_LENGTH)}...` : `Body: ${body}`,
  ];
  debugLog(withoutSecrets(lines.join('\n  ')));
}

/** Returns the request as a curl command without its keys. */
export function toCurl(url: string, { method = 'GET', headers, body }: RequestInit): string {
  const parts = [
    `curl -X ${method.toUpperCase()}`,
    ...maskHeaders(new Headers(headers)).map(([name, value]) => `-H ${quoted(`${name}: ${value}`)}`),
    ...(typeof body === 'string' ? [`-d ${quoted(body)}`] : []),
    quoted(url),
  ];
  return parts.join(' \\\n  ');
}

function maskHeaders(headers: Headers): [string, string][] {
  return [...headers].map(([name, value]) => [name, SECRET_HEADERS.includes(name) ? '[REDACTED]' : value]);
}

function quoted(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
