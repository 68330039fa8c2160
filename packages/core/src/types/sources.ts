import type { EntityColor } from './entity-colors.ts';

/**
 * The types of sources, in the order in which lists show them. To add a type, add it here first. The type checker then
 * reports everything else that the new type needs.
 */
export const SOURCE_TYPES = ['api', 'mcp', 'local'] as const;

export type SourceType = (typeof SOURCE_TYPES)[number];

/** An "api" source has an `api` block in its configuration, and so on for the other types. */
interface SourceBlocks {
  api: ApiSourceConfig;
  mcp: McpSourceConfig;
  local: LocalSourceConfig;
}

/** A source's configuration file. */
export type FolderSourceConfig = {
  [Type in SourceType]: SourceFile & { type: Type } & Pick<SourceBlocks, Type>;
}[SourceType];

interface SourceFile {
  id: string;
  name: string;
  /** Also the name of the source's folder. */
  slug: string;
  enabled: boolean;
  /** The name of the service. For "google", "slack" and "microsoft", the application has a special sign-in. */
  provider: string;
  createdAt?: number;
  updatedAt?: number;
  /** An emoji, a web address, or "./" and a file name in the source's folder. */
  icon?: string;
  tagline?: string;
  brand?: { color?: EntityColor };
  cards?: SourceCardDefinition[];
  isAuthenticated?: boolean;
  connectionStatus?: SourceConnectionStatus;
  connectionError?: string;
  lastTestedAt?: number;
}

/** "local_disabled" is never stored. Pages show it if the workspace does not allow local MCP servers. */
export type SourceConnectionStatus = 'connected' | 'needs_auth' | 'failed' | 'untested' | 'local_disabled';

/** An MCP server: a program to start, or an address. */
export type McpSourceConfig =
  | {
      transport: 'stdio';
      command: string;
      args?: string[];
      env?: Record<string, string>;
      authType?: McpAuthType;
    }
  | {
      transport?: 'http' | 'sse';
      url: string;
      authType: McpAuthType;
      clientId?: string;
    };

type McpAuthType = 'oauth' | 'bearer' | 'none';

/** The address of a REST API, and the way in which a request contains the credential. */
export interface ApiSourceConfig {
  baseUrl: string;
  authType: 'bearer' | 'header' | 'query' | 'basic' | 'none';
  /** "x-api-key" when absent. */
  headerName?: string;
  /**
   * The names of several secret headers that every request must have. The credential contains one value for each
   * header.
   */
  headerNames?: string[];
  /** "api_key" when absent. */
  queryParam?: string;
  /** "Bearer" when absent. */
  authScheme?: string;
  defaultHeaders?: Record<string, string>;
  testEndpoint?: ApiTestEndpoint;
  googleService?: GoogleService;
  /** These scopes replace the default scopes of the service. */
  googleScopes?: string[];
  googleOAuthClientId?: string;
  googleOAuthClientSecret?: string;
  slackService?: SlackService;
  slackUserScopes?: string[];
  microsoftService?: MicrosoftService;
  microsoftScopes?: string[];
}

/** A request that shows whether a credential works. */
interface ApiTestEndpoint {
  method: 'GET' | 'POST';
  path: string;
  body?: Record<string, unknown>;
  headers?: Record<string, string>;
}

export type GoogleService = 'gmail' | 'calendar' | 'drive' | 'docs' | 'sheets';
export type SlackService = 'messaging' | 'channels' | 'users' | 'files' | 'full';
export type MicrosoftService = 'outlook' | 'microsoft-calendar' | 'onedrive' | 'teams' | 'sharepoint';

export interface LocalSourceConfig {
  path: string;
  /** A hint about the content of the folder. */
  format?: string;
}

export interface SourceCardDefinition {
  type: string;
  label: string;
  icon: string;
  actions: { label: string; variant: 'primary' | 'secondary'; handler: SourceCardHandler }[];
}

type SourceCardHandler =
  | { type: 'api'; method: string; path: string }
  | { type: 'mcp'; tool: string }
  | { type: 'copy' }
  | { type: 'open'; urlTemplate: string };

/** A source's configuration together with the other files of its folder. */
export interface LoadedSource {
  config: FolderSourceConfig;
  guide: SourceGuide | null;
  folderPath: string;
  workspaceRootPath: string;
  iconPath?: string;
  /**
   * Changes with every edit of the configuration. Pages receive only a part of the configuration, so they notice an
   * edit by this value.
   */
  configModifiedAt?: number;
}

/** The whole text of the guide, and its sections. */
export interface SourceGuide {
  raw: string;
  scope?: string;
  guidelines?: string;
  context?: string;
  apiNotes?: string;
  cache?: unknown;
}

/** A source's MCP server, in the form in which an agent runtime receives it. */
export type McpServerConfig =
  | { type: 'stdio'; command: string; args?: string[]; env?: Record<string, string>; cwd?: string }
  | { type: 'http' | 'sse'; url: string; headers?: Record<string, string> };
