import type { ApiSourceConfig, FolderSourceConfig } from '@zorva-agent/core';

/**
 * Providers of REST APIs for which the application has a special sign-in. If you add a name, the type checker reports
 * where code for its sign-in is missing.
 */
const API_OAUTH_PROVIDERS = ['google', 'microsoft', 'slack'] as const;

/**
 * How a source signs in. All kinds except "none" have the same names as the kinds of sign-in that an agent can request.
 */
export type SourceSignIn =
  | { kind: 'none' }
  /** The user enters a token, a key, or a user name with a password. */
  | { kind: 'credential'; authType: Exclude<ApiSourceConfig['authType'], 'none'> }
  /** The MCP server tells the application where to sign in. */
  | { kind: 'oauth'; mcpUrl: string }
  /** The source is a REST API of one of the providers in `API_OAUTH_PROVIDERS`. */
  | { kind: `oauth-${(typeof API_OAUTH_PROVIDERS)[number]}`; api: ApiSourceConfig };

export function signInOf(config: FolderSourceConfig): SourceSignIn {
  switch (config.type) {
    case 'local':
      return { kind: 'none' };
    case 'mcp': {
      const { mcp } = config;
      // The source starts a program, which gets its secrets from environment variables. So there is no sign-in,
      // whatever `authType` says.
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

/** Returns the address of the source's server. Returns undefined if the source is a program or a folder. */
export function getServerUrl(config: FolderSourceConfig): URL | undefined {
  if (config.type === 'api') return new URL(config.api.baseUrl);
  return config.type === 'mcp' && config.mcp.transport !== 'stdio' ? new URL(config.mcp.url) : undefined;
}

/**
 * Returns the address without its query and user name, because these may contain a key. Use this function when the
 * address is shown to people.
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
