import type { FolderSourceConfig, McpServerConfig } from '@zorva-agent/core';
import { validateMcpConnection } from '../mcp/index.ts';

/** The rest of the start takes another second, so that a message waits 15 seconds at most. */
export const SERVER_START_LIMIT_MS = 14_000;

const RETRY_MS = 5 * 60_000;

/** Servers that started and never answered, and since when. */
const silentSince = new Map<string, number>();

/** The next messages do not wait for it. */
export function noteSilentServer(server: McpServerConfig): void {
  silentSince.set(JSON.stringify(server), Date.now());
}

/**
 * Whether the source's server is to be left out: it has not answered, and was neither changed nor tested since. After a
 * few minutes it is asked again, and nobody waits for that.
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
