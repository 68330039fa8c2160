import type { FolderSourceConfig } from '@zorva-agent/core';

const MINUTE = 60_000;
const UNITS = [
  ['day', 24 * 60 * MINUTE],
  ['hour', 60 * MINUTE],
  ['minute', MINUTE],
] as const;

export const isLocalServer = (config: FolderSourceConfig) => config.type === 'mcp' && config.mcp.transport === 'stdio';

/** A web address or a folder. A server that is started as a command has neither. */
export function getSourceUrl(config: FolderSourceConfig): string | undefined {
  if (config.type === 'api') return config.api.baseUrl;
  if (config.type === 'local') return config.local.path;
  return config.mcp.transport === 'stdio' ? undefined : config.mcp.url;
}

export function formatRelativeTime(time: number | undefined, now = Date.now()): string {
  if (!time) return 'Never';
  for (const [unit, length] of UNITS) {
    const count = Math.floor((now - time) / length);
    if (count >= 1) return `${count} ${unit}${count === 1 ? '' : 's'} ago`;
  }
  return 'Just now';
}
