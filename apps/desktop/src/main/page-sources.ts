/*
 * Reads the sources of a workspace from its folders and reduces each configuration to what a page
 * may receive. A source that loads normally and one that only yields a reason for its failure take
 * the same path, so both pass through the same selection of fields. The selection copies named
 * fields into new objects instead of deleting unwanted ones, and addresses are shortened on the
 * way.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { ApiSourceConfig, FolderSourceConfig, LoadedSource, McpSourceConfig, SourceType } from '@zorva-agent/core';
import { explainReason } from '@zorva-agent/core/utils';
import {
  findSourceIcon,
  findUnusableSource,
  getSourcePath,
  loadSource,
  loadSourceGuide,
} from '@zorva-agent/shared/sources';
import { tryListFolders, withoutSecrets } from '@zorva-agent/shared/utils';
import { getWorkspaceSourcesPath } from '@zorva-agent/shared/workspaces';

// Prepares sources for the pages. A source's file can contain secrets, even in fields that this application does not
// know. So a page receives only the fields that are listed here.

/** Also returns the unusable sources, so that the user sees why they do not work. */
export function loadPageSources(workspaceRoot: string): LoadedSource[] {
  return tryListFolders(getWorkspaceSourcesPath(workspaceRoot)).flatMap((slug) => {
    // The second function runs only if the first finds nothing. If both return null, the folder is
    // left out of the list.
    const source = loadSource(workspaceRoot, slug) ?? loadUnusableSource(workspaceRoot, slug);
    if (!source) return [];
    const file = join(source.folderPath, 'config.json');
    // A missing file gives undefined here. Other failures of `statSync` still throw.
    const configModifiedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs;
    // The spread keeps the other fields of the source, such as its guide and folder. `config` must
    // come after it, or the complete configuration would reach the page.
    return { ...source, config: toPageConfig(source.config), configModifiedAt };
  });
}

function loadUnusableSource(workspaceRoot: string, slug: string): LoadedSource | null {
  const source = findUnusableSource(workspaceRoot, slug);
  if (!source) return null;
  const { name, type, reason } = source;
  // The source is marked as disabled and failed, and the reason becomes part of the error that the
  // user reads.
  const common = {
    id: slug,
    slug,
    name,
    enabled: false,
    provider: 'custom',
    connectionStatus: 'failed',
    connectionError: `config.json を修正してください。${reason}`,
  } as const;
  // The connection data is unknown, so its place stays empty.
  const configs: Record<SourceType, FolderSourceConfig> = {
    mcp: { ...common, type: 'mcp', mcp: { url: '', authType: 'none' } },
    api: { ...common, type: 'api', api: { baseUrl: '', authType: 'none' } },
    local: { ...common, type: 'local', local: { path: '' } },
  };
  // The result has the shape of a loaded source, so the caller treats both kinds alike.
  return {
    config: configs[type],
    guide: loadSourceGuide(workspaceRoot, slug),
    folderPath: getSourcePath(workspaceRoot, slug),
    workspaceRootPath: workspaceRoot,
    iconPath: findSourceIcon(workspaceRoot, slug),
  };
}

/**
 * A new field of a configuration stays invisible to the pages until it is added here or in the
 * functions for the types.
 */
export function toPageConfig(config: FolderSourceConfig): FolderSourceConfig {
  const { id, name, slug, enabled, provider, createdAt, updatedAt, icon, tagline, brand, cards } = config;
  const { isAuthenticated, connectionStatus, connectionError, lastTestedAt } = config;
  // The text of a connection error can quote an address. So its web addresses are shortened first,
  // then `withoutSecrets` runs over the whole text, and `explainReason` gets the result.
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

/**
 * A source without a `transport` takes the second branch and is treated as one with an address.
 * For "stdio", nothing but the command and the kind of sign-in is passed on.
 */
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
  // The first step cuts everything between `://` and the last `@` before the path. The second
  // empties the values but keeps their names: `me:pw@host/a?key=1&b=2` after the scheme becomes
  // `host/a?key=&b=`.
  return address.replace(/(?<=:\/\/)[^/?#]*@/, '').replace(/[?#].*/s, (query) => query.replace(/=[^&]*/g, '='));
}
