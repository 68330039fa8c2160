import type { FolderSourceConfig, McpServerConfig } from '@zorva-agent/core';
import { validateMcpConnection } from '../mcp/index.ts';

/**
 * How long a message waits for a server. Other steps of the start take about one more second, so the message waits 15
 * seconds at most.
 */
export const SERVER_START_LIMIT_MS = 14_000;

const RETRY_MS = 5 * 60_000;

/** Servers that started but did not answer, with the time of the last attempt. */
const silentSince = new Map<string, number>();

/** Marks a server that did not answer, so that the next messages do not wait for it. */
export function noteSilentServer(server: McpServerConfig): void {
  silentSince.set(JSON.stringify(server), Date.now());
}

/**
 * Whether to leave out the source's server, because it did not answer earlier. The server is used again as soon as
 * somebody has changed it or tested it successfully. Until then, this function checks the server every few minutes in
 * the background.
 */
export function isSilentServer(server: McpServerConfig, source: FolderSourceConfig): boolean {
  const key = JSON.stringify(server);
  const since = silentSince.get(key);
  if (since === undefined) return false;
  if (source.connectionStatus === 'connected' && (source.lastTestedAt ?? 0) >= since) {
    silentSince.delete(key);
    return false;
  }
  if (Date.now() - since > RETRY_MS) {
    silentSince.set(key, Date.now());
    void validateMcpConnection(server, { timeout: SERVER_START_LIMIT_MS }).then(
      ({ success }) => success && silentSince.delete(key),
    );
  }
  return true;
}
