import type { LoadedSource, McpServerConfig, McpSourceConfig } from '@zorva-agent/core';
import { getSourceCredentialManager } from '../auth/index.ts';
import {
  createInProcessServer,
  validateMcpConnection,
  type InspectOptions,
  type McpValidationResult,
} from '../mcp/index.ts';
import { signInOf } from '../sources/index.ts';
import { createLogger, perf, toApiToolName } from '../utils/index.ts';
import { isLocalMcpEnabled } from '../workspaces/index.ts';
import { withAcceptedToken } from './accepted-token.ts';
import { createApiTool, type ApiToolContext } from './api/index.ts';
import { isSilentServer } from './silent-servers.ts';

export { noteSilentServer, SERVER_START_LIMIT_MS } from './silent-servers.ts';

/** The tool servers of a session's sources, by slug. */
export interface SourceServers {
  mcpServers: Record<string, McpServerConfig>;
  /** Creates the in-process tool server of a REST API. Each start of a runtime needs a new server. */
  apiServers: Record<string, (context: ApiToolContext) => ReturnType<typeof createInProcessServer>>;
}

const log = createLogger('sources');

/**
 * Builds the servers for sources that are enabled and signed in. A source with an expired token gets no server. If the
 * source also has no way to renew the token, it is marked, so that the user signs in again.
 */
export async function buildServersFromSources(sources: LoadedSource[]): Promise<SourceServers> {
  const span = perf.span('sources.buildServers', { count: sources.length });
  const servers: SourceServers = { mcpServers: {}, apiServers: {} };
  const mcpServers = await Promise.all(sources.map(buildMcpServer));
  // Adds the servers one after another, so that the tools always have the same order. Another order would invalidate the
  // provider's cache of the conversation.
  for (const [i, source] of sources.entries()) {
    const { slug } = source.config;
    const server = mcpServers[i];
    if (server) servers.mcpServers[slug] = server;
    if (await isCallableApi(source)) {
      servers.apiServers[slug] = (context) =>
        createInProcessServer({ name: toApiToolName(slug), tools: [createApiTool(source)], context });
    }
  }
  span.setMetadata('mcpCount', Object.keys(servers.mcpServers).length);
  span.setMetadata('apiCount', Object.keys(servers.apiServers).length);
  span.end();
  return servers;
}

/**
 * Returns the server's configuration. `cwd` is the folder in which a program starts. It must be the source's folder,
 * because the session's working folder may contain a stranger's files, and `npx` or `python -m` would run those instead
 * of the server.
 */
export function toMcpServer(mcp: McpSourceConfig, token?: string | null, cwd?: string): McpServerConfig {
  if (mcp.transport === 'stdio') return { type: 'stdio', command: mcp.command, args: mcp.args, env: mcp.env, cwd };
  const server = toServerAddress(mcp.url);
  return token ? { ...server, headers: { Authorization: `Bearer ${token}` } } : server;
}

/** Checks the same server that an agent would use. Connects without a token if there is none. */
export async function inspectMcpSource(source: LoadedSource, options?: InspectOptions): Promise<McpValidationResult> {
  const { config, workspaceRootPath } = source;
  if (config.type !== 'mcp') throw new Error('Source is not an MCP server');
  if (config.mcp.transport === 'stdio' && !isLocalMcpEnabled(workspaceRootPath)) {
    return { success: false, errorType: 'local-disabled', error: 'Local MCP servers are disabled in Settings' };
  }
  const token = await getSourceCredentialManager().getToken(source);
  const server = toMcpServer(config.mcp, token, source.folderPath);
  return validateMcpConnection((await withAcceptedToken(source, server)) ?? server, options);
}

async function buildMcpServer(source: LoadedSource): Promise<McpServerConfig | null> {
  const { config, folderPath } = source;
  if (config.type !== 'mcp') return null;
  const credentials = getSourceCredentialManager();
  const needsToken = signInOf(config).kind !== 'none';
  const token = needsToken ? await credentials.getToken(source) : null;
  if (needsToken && !token) {
    log.warn(`The source ${config.slug} has no tools: its token is missing or expired`);
    await credentials.canRecover(source);
    return null;
  }
  const server = toMcpServer(config.mcp, token, folderPath);
  if (!isSilentServer(server, config)) return withAcceptedToken(source, server);
  log.warn(`The source ${config.slug} has no tools: it did not answer`);
  return null;
}

/**
 * Also true for a source with an expired token that can be renewed, because each call of the API tries to renew the
 * token.
 */
async function isCallableApi(source: LoadedSource): Promise<boolean> {
  const { config } = source;
  if (config.type !== 'api') return false;
  const credentials = getSourceCredentialManager();
  if (signInOf(config).kind === 'none' || (await credentials.hasValidCredentials(source))) return true;
  if (await credentials.canRecover(source)) return true;
  log.warn(`The source ${config.slug} has no tools: it needs credentials`);
  return false;
}

/** Adds "/mcp" to an address that does not end with "/mcp" or "/sse". Removes a slash at the end. */
function toServerAddress(address: string): { type: 'http' | 'sse'; url: string } {
  const url = new URL(address);
  const path = url.pathname.replace(/\/+$/, '');
  url.pathname = /\/(mcp|sse)$/.test(path) ? path : `${path}/mcp`;
  return { type: /\/sse(\/|$)/.test(path) ? 'sse' : 'http', url: url.href };
}
