import type { ApiSourceConfig, FolderSourceConfig } from '@zorva-agent/core';

/**
 * Providers whose APIs have their own sign-in. After you add a name here, the type checker reports what else it needs.
 */
const API_OAUTH_PROVIDERS = ['google', 'microsoft', 'slack'] as const;

/** How a source signs in. Except for "none", the kinds are the same as those of the agent's sign-in requests. */
export type SourceSignIn =
  | { kind: 'none' }
  /** The user enters a token, a key, or a user name with a password. */
  | { kind: 'credential'; authType: Exclude<ApiSourceConfig['authType'], 'none'> }
  /** An MCP server, which names its own sign-in page. */
  | { kind: 'oauth'; mcpUrl: string }
  /** A REST API of a provider with its own sign-in. */
  | { kind: `oauth-${(typeof API_OAUTH_PROVIDERS)[number]}`; api: ApiSourceConfig };

export function signInOf(config: FolderSourceConfig): SourceSignIn {
  switch (config.type) {
    case 'local':
      return { kind: 'none' };
    case 'mcp': {
      const { mcp } = config;
      // A program gets its secrets from its environment, so `authType` is ignored.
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

/** Returns the address of the source's server. Undefined for a program or a folder. */
export function getServerUrl(config: FolderSourceConfig): URL | undefined {
  if (config.type === 'api') return new URL(config.api.baseUrl);
  return config.type === 'mcp' && config.mcp.transport !== 'stdio' ? new URL(config.mcp.url) : undefined;
}

/**
 * Returns the address without its query and user name, because these may contain a key. Use this one to show the
 * address to people.
 */
export function getServerAddress(config: FolderSourceConfig): string | undefined {
  const url = getServerUrl(config);
  return url && url.origin + url.pathname;
}

/** Whether the user signs in through the browser. */
export function isOAuthSource(config: FolderSourceConfig): boolean {
  const { kind } = signInOf(config);
  return kind !== 'none' && kind !== 'credential';
}
