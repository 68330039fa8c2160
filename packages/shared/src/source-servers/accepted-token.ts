import type { LoadedSource, McpServerConfig } from '@zorva-agent/core';
import { getSourceCredentialManager, renewRefusedToken } from '../auth/index.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('sources');

/** Short, because every message waits for the check. A slower server counts as willing. */
const CHECK_LIMIT_MS = 2000;

/**
 * Returns the server with a token that it accepts, or null if there is none. A server can refuse a token before it
 * expires, for example after the provider has ended all sign-ins. The token is then renewed once. Without this check,
 * the runtimes would leave out the server's tools.
 */
export async function withAcceptedToken(
  source: LoadedSource,
  server: McpServerConfig,
): Promise<McpServerConfig | null> {
  if (server.type === 'stdio' || !server.headers || !(await refusesToken(server))) return server;
  log.info(`The server of ${source.config.slug} refuses the token before its time`);
  const credentials = getSourceCredentialManager();
  await renewRefusedToken(source);
  const token = await credentials.getToken(source);
  const renewed = { ...server, headers: { Authorization: `Bearer ${token}` } };
  // Compares with the refused token itself, because another session may have renewed it during the check.
  if (!token || renewed.headers.Authorization === server.headers.Authorization) return null;
  if (!(await refusesToken(renewed))) return renewed;
  credentials.markSourceNeedsReauth(source, 'The server refuses the renewed token');
  return null;
}

async function refusesToken({ type, url, headers }: Exclude<McpServerConfig, { type: 'stdio' }>): Promise<boolean> {
  // A ping opens no session at the server. The older transport has no address for it, so its event stream is opened.
  const ping = { method: 'POST', body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' }) };
  try {
    const response = await fetch(url, {
      ...(type === 'http' && ping),
      headers: { ...headers, accept: 'application/json, text/event-stream', 'content-type': 'application/json' },
      redirect: 'manual',
      signal: AbortSignal.timeout(CHECK_LIMIT_MS),
    });
    await response.body?.cancel();
    return response.status === 401;
  } catch {
    return false; // The runtime reports a server that cannot be reached.
  }
}
