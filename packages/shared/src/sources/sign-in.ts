import type { ApiSourceConfig, FolderSourceConfig } from '@zorva-agent/core';

/** Their APIs have a sign-in of their own. With another name here, the type checker lists what else it needs. */
const API_OAUTH_PROVIDERS = ['google', 'microsoft', 'slack'] as const;

/** How a source signs in. Apart from "none", each kind is also that of the request that an agent makes for it. */
export type SourceSignIn =
  | { kind: 'none' }
  /** The user enters a token, a key, or a name with a password. */
  | { kind: 'credential'; authType: Exclude<ApiSourceConfig['authType'], 'none'> }
  /** An MCP server, which says itself where to sign in. */
  | { kind: 'oauth'; mcpUrl: string }
  /** A REST API of a provider that has a sign-in of its own. */
  | { kind: `oauth-${(typeof API_OAUTH_PROVIDERS)[number]}`; api: ApiSourceConfig };

export function signInOf(config: FolderSourceConfig): SourceSignIn {
  switch (config.type) {
    case 'local':
      return { kind: 'none' };
    case 'mcp': {
      const { mcp } = config;
      // A program gets its secrets from its environment, whatever else its file says.
      if (mcp.transport === 'stdio') return { kind: 'none' };
      if (mcp.authType === 'oauth') return { kind: 'oauth', mcpUrl: mcp.url };
      return mcp.authType === 'bearer' ? { kind: 'credential', authType: 'bearer' } : { kind: 'none' };
    }
    case 'api': {
      const { authType } = config.api;
      if (authType === 'none') return { kind: 'none' };
      const provider = API_OAUTH_PROVIDERS.find((name) => name === config.provider);
      return provider ? { kind: `oauth-${provider}`, api: config.api } : { kind: 'credential', authType };
    }
  }
}

/** Where the source's server is asked. Undefined for a program or a folder. */
export function getServerUrl(config: FolderSourceConfig): URL | undefined {
  if (config.type === 'api') return new URL(config.api.baseUrl);
  return config.type === 'mcp' && config.mcp.transport !== 'stdio' ? new URL(config.mcp.url) : undefined;
}

/** The same as people may see it: a query, or what stands before the host, can hold a key. */
export function getServerAddress(config: FolderSourceConfig): string | undefined {
  const url = getServerUrl(config);
  return url && url.origin + url.pathname;
}

/** Whether the user signs in in the browser. */
export function isOAuthSource(config: FolderSourceConfig): boolean {
  const { kind } = signInOf(config);
  return kind !== 'none' && kind !== 'credential';
}
