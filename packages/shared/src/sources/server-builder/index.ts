import type { LoadedSource, McpServerConfig } from '@zorva-agent/core';
import { getSourceCredentialManager } from '../../auth/index.ts';
import { createLogger } from '../../utils/index.ts';

/** How an agent reaches the tools of its session's sources, by slug. */
export interface SourceServers {
  mcpServers: Record<string, McpServerConfig>;
  /** Tool servers inside this process, for REST APIs. */
  apiServers: Record<string, unknown>;
}

const log = createLogger('sources');

/** For sources that can be used. One whose token is gone has no server, and is marked, so that the user signs in again. */
export async function buildServersFromSources(sources: LoadedSource[]): Promise<SourceServers> {
  const mcpServers: SourceServers['mcpServers'] = {};
  const buildServer = async (source: LoadedSource) => {
    const server = await buildMcpServer(source);
    if (server) mcpServers[source.config.slug] = server;
  };
  await Promise.all(sources.map(buildServer));
  return { mcpServers, apiServers: {} };
}

async function buildMcpServer(source: LoadedSource): Promise<McpServerConfig | null> {
  const { config } = source;
  if (config.type === 'api') log.warn(`The source ${config.slug} has no tools: REST APIs cannot be called yet`);
  if (config.type !== 'mcp') return null;
  if (config.mcp.transport === 'stdio') {
    const { command, args, env } = config.mcp;
    return { type: 'stdio', command, args, env };
  }
  const server = toServerAddress(config.mcp.url);
  if (config.mcp.authType === 'none') return server;

  const credentials = getSourceCredentialManager();
  const credential = await credentials.load(source);
  if (credential && !credentials.isExpired(credential)) {
    return { ...server, headers: { Authorization: `Bearer ${credential.value}` } };
  }
  log.warn(`The source ${config.slug} has no tools: its token is missing or expired`);
  // One that can be refreshed will be, once the provider is within reach.
  if (!credential?.refreshToken) credentials.markSourceNeedsReauth(source, 'Token missing or expired');
  return null;
}

/** People leave the end of the path away, or put a slash behind it. */
function toServerAddress(address: string): { type: 'http' | 'sse'; url: string } {
  const url = new URL(address);
  const path = url.pathname.replace(/\/+$/, '');
  url.pathname = /\/(mcp|sse)$/.test(path) ? path : `${path}/mcp`;
  return { type: /\/sse(\/|$)/.test(path) ? 'sse' : 'http', url: url.href };
}
