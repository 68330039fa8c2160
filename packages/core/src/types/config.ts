import type { LlmConnection } from './llm-connections.ts';
import type { Settings } from './settings.ts';
import type { Workspace } from './workspaces.ts';

/** The global configuration file. Absent settings have their built-in defaults. */
export interface StoredConfig extends Partial<Settings> {
  workspaces: Workspace[];
  activeWorkspaceId: string | null;
  activeSessionId: string | null;
  llmConnections?: LlmConnection[];
  /** The slug of a connection. By default, the first connection is used. */
  defaultLlmConnection?: string;
  /** Windows only. */
  gitBashPath?: string;
  dismissedUpdateVersion?: string;
}
