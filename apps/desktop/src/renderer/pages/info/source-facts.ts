import type { FolderSourceConfig, SourceType } from '@zorva-agent/core';

const MINUTE = 60_000;
const UNITS = [
  ['day', 24 * 60 * MINUTE],
  ['hour', 60 * MINUTE],
  ['minute', MINUTE],
] as const;

export const isLocalServer = (config: FolderSourceConfig) => config.type === 'mcp' && config.mcp.transport === 'stdio';

/** The texts that explain a source's connection and its permissions. */
export const DESCRIPTIONS: Record<SourceType, { connection: string; permissions: string }> = {
  mcp: { connection: 'Server URL and connection status.', permissions: 'Tool patterns allowed in Explore mode.' },
  api: { connection: 'Base URL for API requests.', permissions: 'API endpoints allowed in Explore mode.' },
  local: { connection: 'Filesystem path for this source.', permissions: 'Access rules for Explore mode.' },
};

/**
 * Returns the source's web address or folder. Returns undefined for an MCP server that the application starts with a
 * command.
 */
export function getSourceUrl(config: FolderSourceConfig): string | undefined {
  switch (config.type) {
    case 'api':
      return config.api.baseUrl;
    case 'local':
      return config.local.path;
    case 'mcp':
      return config.mcp.transport === 'stdio' ? undefined : config.mcp.url;
  }
}

export function formatRelativeTime(time: number | undefined, now = Date.now()): string {
  if (!time) return 'Never';
  for (const [unit, length] of UNITS) {
    const count = Math.floor((now - time) / length);
    if (count >= 1) return `${count} ${unit}${count === 1 ? '' : 's'} ago`;
  }
  return 'Just now';
}
