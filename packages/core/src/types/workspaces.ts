import type { PermissionMode } from './permissions.ts';
import type { ThinkingLevel } from './thinking.ts';

/** An entry of the global workspace list. */
export interface Workspace {
  /** Not the `id` in the folder's own configuration. */
  id: string;
  name: string;
  slug?: string;
  rootPath: string;
  createdAt: number;
  lastAccessedAt?: number;
  iconUrl?: string;
  sessionId?: string;
  /** Its folder is not there, most often because its drive is not connected. Not stored. */
  isMissing?: boolean;
}

/** The configuration file in a workspace's folder. */
export interface WorkspaceConfig {
  id: string;
  name: string;
  slug: string;
  defaults: WorkspaceDefaults;
  /** Whether sources may start MCP servers on this machine. Yes when absent. */
  localMcpServers?: { enabled: boolean };
  createdAt: number;
  updatedAt: number;
}

/** What a new session of the workspace starts with. What is absent comes from the application's defaults. */
export interface WorkspaceDefaults {
  model?: string;
  thinkingLevel?: ThinkingLevel;
  defaultLlmConnection?: string;
  permissionMode?: PermissionMode;
  cyclablePermissionModes?: PermissionMode[];
  enabledSourceSlugs?: string[];
  workingDirectory?: string;
  /** The theme of the workspace's windows. */
  colorTheme?: string;
}
