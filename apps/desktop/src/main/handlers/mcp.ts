/*
 * Connects to MCP servers for two purposes: to list the tools of a stored source, and to check an
 * address before it is stored. Both run inside `asOutcome`, so every thrown error, including an
 * unsuccessful result of a connection, reaches the page as `success: false` with a reason. Listing
 * first consults the stored status, then renews tokens, then connects, and finally marks each tool
 * as allowed or not in explore mode.
 */
import type { FolderSourceConfig } from '@zorva-agent/core';
import { isMcpToolAllowedInExploreMode } from '@zorva-agent/shared/agent';
import { refreshOAuthTokensIfNeeded } from '@zorva-agent/shared/auth';
import { validateMcpConnection } from '@zorva-agent/shared/mcp';
import { permissionsConfigCache } from '@zorva-agent/shared/permissions';
import { inspectMcpSource, toMcpServer } from '@zorva-agent/shared/source-servers';
import { findUnusableSource, loadSource } from '@zorva-agent/shared/sources';
import { toServerName } from '@zorva-agent/shared/utils';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { toPageConfig } from '../page-sources.ts';
import { getWorkspaceOrThrow, taking, text } from './arguments.ts';
import { asOutcome } from './replies.ts';
import type { Handlers } from './types.ts';

/** The requests that need a connection to an MCP server. */
export function mcpHandlers() {
  return {
    [IPC_CHANNELS.SOURCES_GET_MCP_TOOLS]: taking([text, text], (_, workspaceId, slug) =>
      asOutcome('Failed to get MCP tools', async () => {
        const { rootPath } = getWorkspaceOrThrow(workspaceId, 'Workspace not found');
        const source = loadSource(rootPath, slug);
        // A source that does not load may still have a known reason, which tells the user more
        // than "Source not found".
        if (!source) throw new Error(findUnusableSource(rootPath, slug)?.reason ?? 'Source not found');
        if (source.config.type !== 'mcp') throw new Error('Source is not an MCP server');
        // Comes before the refresh and the connection, so a source that is known to be unusable
        // costs neither.
        assertWorthAsking(toPageConfig(source.config));
        // Must precede the inspection, which would otherwise connect with tokens that may have
        // expired.
        await refreshOAuthTokensIfNeeded([source]);
        const result = await inspectMcpSource(source);
        if (!result.success) throw new Error(result.error);
        const rules = permissionsConfigCache.getMergedConfig({
          workspaceRootPath: rootPath,
          activeSourceSlugs: [slug],
        });
        // Only the name used for the permission check is rewritten: `get.page/all` becomes
        // `get_page_all`, while `list-items` keeps its hyphen. The page receives the server's own
        // name.
        const tools = result.tools.map(({ name, description, annotations }) => ({
          name,
          description,
          // The permission rules contain tool names as the agent runtime writes them, such as `mcp__notes__search`.
          allowed: isMcpToolAllowedInExploreMode(
            `mcp__${toServerName(slug)}__${name.replace(/[^\w-]/g, '_')}`,
            rules,
            annotations,
          ),
        }));
        return { tools };
      }),
    ),
    [IPC_CHANNELS.ONBOARDING_VALIDATE_MCP]: taking([text, text.optional()], (_, url, accessToken) =>
      asOutcome('MCP check failed', async () => {
        const result = await validateMcpConnection(toMcpServer({ url, authType: 'bearer' }, accessToken));
        if (!result.success) throw new Error(result.error);
        return { tools: result.tools.map(({ name }) => name) };
      }),
    ),
  } satisfies Partial<Handlers>;
}

/**
 * Any status other than these three passes, and so does a missing one.
 */
function assertWorthAsking({ connectionStatus, connectionError }: FolderSourceConfig): void {
  if (connectionStatus === 'needs_auth') {
    // `asOutcome` copies this code into its reply, so the page can recognize a needed sign-in
    // without comparing texts.
    throw Object.assign(new Error('Source requires authentication'), { code: connectionStatus });
  }
  // Uses `||` so that an empty stored error also gives the general text.
  if (connectionStatus === 'failed') throw new Error(connectionError || 'Connection failed');
  if (connectionStatus === 'untested') throw new Error('Source has not been tested yet');
}
