import type { LlmConnection } from './llm-connections.ts';
import type { ThinkingLevel } from './thinking.ts';
import type { Workspace } from './workspaces.ts';

/** The global configuration file. An absent setting has its built-in default. */
export interface StoredConfig {
  workspaces: Workspace[];
  activeWorkspaceId: string | null;
  activeSessionId: string | null;
  llmConnections?: LlmConnection[];
  /** A connection's slug; the first connection when absent. */
  defaultLlmConnection?: string;
  /** For new sessions of a workspace that has no level of its own. */
  defaultThinkingLevel?: ThinkingLevel;
  notificationsEnabled?: boolean;
  autoCapitalisation?: boolean;
  sendMessageKey?: SendMessageKey;
  spellCheck?: boolean;
  keepAwakeWhileRunning?: boolean;
  richToolDescriptions?: boolean;
  colorTheme?: string;
  /** Windows only. */
  gitBashPath?: string;
  dismissedUpdateVersion?: string;
}

export type SendMessageKey = 'enter' | 'cmd-enter';
