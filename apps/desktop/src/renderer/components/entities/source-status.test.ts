/*
 * Checks which rule of `deriveConnectionStatus` wins while local MCP servers are turned off. Each
 * row is merged over a common config and paired with the expected status.
 */
import { expect, test } from 'vitest';
import { deriveConnectionStatus } from './source-status.ts';

const common = { id: 'notes', name: 'Notes', slug: 'notes', enabled: true, provider: 'custom' };
/**
 * The only one of these three configs that the switch for local servers affects, because it uses
 * the stdio transport.
 */
const program = { type: 'mcp', mcp: { transport: 'stdio', command: 'notes' } } as const;
const server = { type: 'mcp', mcp: { url: 'https://notes.example/mcp', authType: 'oauth' } } as const;
const api = { type: 'api', api: { baseUrl: 'https://notes.example', authType: 'bearer' } } as const;

// The first row proves that the switch outranks a recorded status, and the last row that a source
// of type 'local' is not affected by it.
test.each([
  [{ ...program, connectionStatus: 'connected' }, 'local_disabled'],
  [{ ...server, connectionStatus: 'failed', isAuthenticated: true }, 'failed'],
  [server, 'needs_auth'],
  [{ ...api, isAuthenticated: true }, 'connected'],
  [{ type: 'mcp', mcp: { ...server.mcp, authType: 'none' } }, 'untested'],
  [{ type: 'local', local: { path: '/notes' } }, 'connected'],
] as const)('%j is %s while local servers are off', (fields, status) => {
  expect(deriveConnectionStatus({ config: { ...common, ...fields } }, false)).toBe(status);
});
