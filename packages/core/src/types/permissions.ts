/** The order in which the modes are listed, and cycled through unless a workspace names its own. */
export const PERMISSION_MODE_ORDER = ['safe', 'ask', 'allow-all'] as const;

/** Reads only, asks before edits and risky commands, or runs everything. */
export type PermissionMode = (typeof PERMISSION_MODE_ORDER)[number];

/** An agent's request to run one tool call, before the session it belongs to is added. */
export interface BasePermissionRequest {
  requestId: string;
  toolName: string;
  /** The shell command, the file path or the MCP tool concerned. */
  command?: string;
  description: string;
  type?: 'bash' | 'file_write' | 'mcp_mutation' | 'api_mutation';
  /** The call's arguments, as they will run. */
  input?: unknown;
  /** A yes holds for this call alone: a later one is asked about again. */
  isOnceOnly?: true;
}

/** A file of permission rules: the application's, a workspace's or a source's. */
export interface PermissionsConfigFile {
  /** An ISO date by convention. */
  version?: string;
  /** Regular expressions. */
  allowedBashPatterns?: PermissionPattern[];
  /** Regular expressions, searched for in the tool's full name. */
  allowedMcpPatterns?: PermissionPattern[];
  allowedApiEndpoints?: ApiEndpointRule[];
  /** Glob patterns. */
  allowedWritePaths?: PermissionPattern[];
  blockedTools?: PermissionPattern[];
}

export type PermissionPattern = string | { pattern: string; comment?: string };

export interface ApiEndpointRule {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE' | 'HEAD' | 'OPTIONS';
  /** A regular expression. */
  path: string;
  comment?: string;
}
