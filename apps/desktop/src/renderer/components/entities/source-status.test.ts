import { expect, test } from 'vitest';
import { deriveConnectionStatus } from './source-status.ts';

test.each([
  [{ mcp: { transport: 'stdio' }, connectionStatus: 'connected' }, 'local_disabled'],
  [{ connectionStatus: 'failed', isAuthenticated: true }, 'failed'],
  [{ mcp: { authType: 'oauth' } }, 'needs_auth'],
  [{ api: { authType: 'bearer' }, isAuthenticated: true }, 'connected'],
  [{ mcp: { authType: 'none' } }, 'untested'],
  [{ type: 'local' }, 'connected'],
] as const)('%j is %s while local servers are off', (config, status) => {
  expect(deriveConnectionStatus({ config }, false)).toBe(status);
});
