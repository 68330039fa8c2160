/*
 * Reduces a source's config to one connection status through checks in a fixed order, where the
 * first match wins.
 */
import type { LoadedSource, SourceConnectionStatus } from '@zorva-agent/core';
import { signInOf } from '@zorva-agent/shared/sources/sign-in';

export function deriveConnectionStatus(
  { config }: Pick<LoadedSource, 'config'>,
  localMcpEnabled = true,
): SourceConnectionStatus {
  if (config.type === 'mcp' && config.mcp.transport === 'stdio' && !localMcpEnabled) return 'local_disabled';
  // A recorded status outranks the sign-in flag, so 'failed' stays 'failed' even if
  // `isAuthenticated` is true.
  if (config.connectionStatus) return config.connectionStatus;
  if (config.isAuthenticated) return 'connected';
  if (signInOf(config).kind !== 'none') return 'needs_auth';
  // Reached with no recorded status and no sign-in to wait for.
  return config.type === 'local' ? 'connected' : 'untested';
}
