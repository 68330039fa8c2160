/**
 * The order of the modes in lists. People also switch between the modes in this order, unless the workspace defines
 * another one.
 */
export const PERMISSION_MODE_ORDER = ['safe', 'ask', 'allow-all'] as const;

/** "safe" only reads, "ask" asks before edits and risky commands, and "allow-all" runs everything. */
export type PermissionMode = (typeof PERMISSION_MODE_ORDER)[number];

/** An agent's question whether it may run a tool call. The id of the session is added later. */
export interface BasePermissionRequest {
  requestId: string;
  toolName: string;
  /** The shell command, file path or MCP tool that the call uses. */
  command?: string;
  /** The links in a shell command that lead out of its folder, such as `notes.md → /home/ann/.bashrc`. */
  links?: readonly string[];
  description: string;
  type?: 'bash' | 'file_write' | 'mcp_mutation' | 'api_mutation';
  /** The arguments that the tool will receive. */
  input?: unknown;
  /** The user's permission is valid only for this call. Later calls need a new one. */
  isOnceOnly?: true;
  /** The later calls that the answer "always allow" permits, such as `$ npm test` for all commands that begin like it. */
  covers?: readonly string[];
}

/** A file of permission rules: the application's, a workspace's or a source's. */
export interface PermissionsConfigFile {
  /** Usually a date, such as "2026-01-30". */
  version?: string;
  /** Regular expressions. */
  allowedBashPatterns?: PermissionPattern[];
  /** Regular expressions that are searched for in a tool's full name. */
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
