import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { ApiSourceConfig, FolderSourceConfig, LoadedSource, McpSourceConfig } from '@zorva-agent/core';
import { explainReason } from '@zorva-agent/core/utils';
import { loadWorkspaceSources } from '@zorva-agent/shared/sources';
import { withoutSecrets } from '@zorva-agent/shared/utils';

// Prepares sources for the pages. A source's file can contain secrets, even in fields that this application does not
// know. So a page receives only the fields that are listed here.

export function loadPageSources(workspaceRoot: string): LoadedSource[] {
  return loadWorkspaceSources(workspaceRoot).map((source) => ({
    ...source,
    config: toPageConfig(source.config),
    configModifiedAt: statSync(join(source.folderPath, 'config.json'), { throwIfNoEntry: false })?.mtimeMs,
  }));
}

export function toPageConfig(config: FolderSourceConfig): FolderSourceConfig {
  const { id, name, slug, enabled, provider, createdAt, updatedAt, icon, tagline, brand, cards } = config;
  const { isAuthenticated, connectionStatus, connectionError, lastTestedAt } = config;
  const common = {
    id,
    name,
    slug,
    enabled,
    provider,
    createdAt,
    updatedAt,
    icon,
    tagline,
    brand,
    cards,
    isAuthenticated,
    connectionStatus,
    connectionError:
      connectionError && explainReason(withoutSecrets(connectionError.replace(/https?:\/\/\S+/g, toPageAddress))),
    lastTestedAt,
  };
  switch (config.type) {
    case 'mcp':
      return { ...common, type: 'mcp', mcp: toPageMcp(config.mcp) };
    case 'api':
      return { ...common, type: 'api', api: toPageApi(config.api) };
    case 'local':
      return { ...common, type: 'local', local: { path: config.local.path, format: config.local.format } };
  }
}

function toPageMcp(mcp: McpSourceConfig): McpSourceConfig {
  return mcp.transport === 'stdio'
    ? { transport: 'stdio', command: mcp.command, authType: mcp.authType }
    : { transport: mcp.transport, url: toPageAddress(mcp.url), authType: mcp.authType };
}

function toPageApi(api: ApiSourceConfig): ApiSourceConfig {
  const { authType, headerName, headerNames, queryParam, authScheme, googleService, slackService, microsoftService } =
    api;
  const baseUrl = toPageAddress(api.baseUrl);
  return {
    baseUrl,
    authType,
    headerName,
    headerNames,
    queryParam,
    authScheme,
    googleService,
    slackService,
    microsoftService,
  };
}

/** Removes the secrets from an address: the user name, the password and the values in the query. */
function toPageAddress(address: string): string {
  return address.replace(/(?<=:\/\/)[^/?#]*@/, '').replace(/[?#].*/s, (query) => query.replace(/=[^&]*/g, '='));
}
