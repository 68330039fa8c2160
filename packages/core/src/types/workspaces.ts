import type { PermissionMode } from './permissions.ts';
import type { ThinkingLevel } from './thinking.ts';

/** An entry of the global workspace list. */
export interface Workspace {
  /** Differs from the `id` in the configuration of the workspace's folder. */
  id: string;
  name: string;
  slug?: string;
  rootPath: string;
  createdAt: number;
  lastAccessedAt?: number;
  iconUrl?: string;
  sessionId?: string;
  /** The folder does not exist, usually because its drive is not connected. This field is not stored. */
  isMissing?: boolean;
}

/** The configuration file in a workspace's folder. */
export interface WorkspaceConfig {
  id: string;
  name: string;
  slug: string;
  defaults: WorkspaceDefaults;
  /** Whether sources may start MCP servers on this machine. Enabled by default. */
  localMcpServers?: { enabled: boolean };
  createdAt: number;
  updatedAt: number;
}

/** Defaults for the workspace's new sessions. Absent fields come from the application's defaults. */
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
