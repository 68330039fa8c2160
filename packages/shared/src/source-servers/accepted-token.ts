import type { LoadedSource, McpServerConfig } from '@zorva-agent/core';
import { getSourceCredentialManager, renewRefusedToken } from '../auth/index.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('sources');

/** Short, because a message may wait for the check. If the server answers too late, the token counts as accepted. */
const CHECK_LIMIT_MS = 2000;
/**
 * How long an accepted token is not checked again. The sources are connected while the user types and again when the
 * message is sent, so the message usually does not wait for the server.
 */
const ACCEPTED_FOR_MS = 30_000;

interface Check {
  /** The server's address and the token. */
  subject: string;
  time: number;
  isRefused: Promise<boolean>;
}

/** The last check of each source, by the path of its folder. */
const checks = new Map<string, Check>();

/**
 * Returns the server with a token that it accepts, or null if there is none. A server can refuse a token before it
 * expires, for example after the provider has ended all sign-ins. The token is then renewed once. Without this check,
 * the runtimes would leave out the server's tools.
 */
export async function withAcceptedToken(
  source: LoadedSource,
  server: McpServerConfig,
): Promise<McpServerConfig | null> {
  if (server.type === 'stdio' || !server.headers || !(await refusesToken(source, server))) return server;
  log.info(`The server of ${source.config.slug} refuses the token before its time`);
  const credentials = getSourceCredentialManager();
  await renewRefusedToken(source);
  const token = await credentials.getToken(source);
  const renewed = { ...server, headers: { Authorization: `Bearer ${token}` } };
  // Compares the tokens, because another session may have renewed the token during the check.
  if (!token || renewed.headers.Authorization === server.headers.Authorization) return null;
  if (!(await refusesToken(source, renewed))) return renewed;
  credentials.markSourceNeedsReauth(source, 'The server refuses the renewed token');
  return null;
}

type RemoteServer = Exclude<McpServerConfig, { type: 'stdio' }>;

async function refusesToken({ folderPath }: LoadedSource, server: RemoteServer): Promise<boolean> {
  const subject = JSON.stringify(server);
  const last = checks.get(folderPath);
  if (last?.subject === subject && Date.now() - last.time < ACCEPTED_FOR_MS) return last.isRefused;
  const isRefused = sendPing(server);
  checks.set(folderPath, { subject, time: Date.now(), isRefused });
  if (await isRefused) checks.delete(folderPath);
  return isRefused;
}

async function sendPing({ type, url, headers }: RemoteServer): Promise<boolean> {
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
