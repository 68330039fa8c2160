import type { SourceConnectionStatus } from '@zorva-agent/core';

interface SourceState {
  type?: string;
  isAuthenticated?: boolean;
  connectionStatus?: SourceConnectionStatus;
  mcp?: { authType?: string; transport?: string };
  api?: { authType?: string };
}

export function deriveConnectionStatus(
  { config }: { config: SourceState },
  localMcpEnabled = true,
): SourceConnectionStatus {
  if (config.mcp?.transport === 'stdio' && !localMcpEnabled) return 'local_disabled';
  if (config.connectionStatus) return config.connectionStatus;
  if (config.isAuthenticated) return 'connected';
  if ([config.mcp?.authType, config.api?.authType].some((type) => type && type !== 'none')) return 'needs_auth';
  return config.type === 'local' ? 'connected' : 'untested';
}
