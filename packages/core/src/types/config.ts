import type { LlmConnection } from './llm-connections.ts';
import type { Settings } from './settings.ts';
import type { Workspace } from './workspaces.ts';

/** The global configuration file. An absent setting has its built-in default. */
export interface StoredConfig extends Partial<Settings> {
  workspaces: Workspace[];
  activeWorkspaceId: string | null;
  activeSessionId: string | null;
  llmConnections?: LlmConnection[];
  /** A connection's slug; the first connection when absent. */
  defaultLlmConnection?: string;
  /** Windows only. */
  gitBashPath?: string;
  dismissedUpdateVersion?: string;
}
