import type { AgentDefinition, SessionPersistentFields, Workspace } from '@zorva-agent/core';
import { formatPreferencesForPrompt } from '../../config/index.ts';
import {
  asFact,
  findAllProjectContextFiles,
  getDateTimeContext,
  getMiniAgentSystemPrompt,
  getSystemPrompt,
  getWorkingDirectoryContext,
} from '../../prompts/index.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../../sessions/index.ts';
import { createLogger, expandPath } from '../../utils/index.ts';
import { isLocalMcpEnabled } from '../../workspaces/index.ts';
import { formatSessionState } from '../mode-manager.ts';

const log = createLogger('agent');

/** Read anew for every prompt: what changes in these records shows in the next message. */
export interface PromptBuilderConfig {
  workspace: Workspace;
  session?: Pick<SessionPersistentFields, 'id' | 'workingDirectory'>;
  debugMode?: { enabled: boolean; logFilePath?: string };
  /** "mini" is for agents that make a quick edit to a configuration file. */
  systemPromptPreset?: string;
  /** The rudozivori agent that runs the session. */
  agentConfig?: AgentIdentity;
  /** That agent's goals as a block; null when there are none. */
  formatGoals?: () => string | null;
}

type AgentIdentity = Pick<AgentDefinition, 'name' | 'slug' | 'systemPrompt' | 'skillSlugs'>;

/** Writes what a session's agent is told: once, in the system prompt, and again in front of each message. */
export class PromptBuilder {
  readonly #config: PromptBuilderConfig;
  #pinnedPreferences: string | undefined;
  #contextFiles: { folder: string; paths: Promise<string[]> } | undefined;

  constructor(config: PromptBuilderConfig) {
    this.#config = config;
  }

  /**
   * The session's system prompt. It stays the same while the working directory does: any change would cost the
   * provider's cache of the whole conversation.
   */
  async buildSystemPrompt(backendName?: string): Promise<string> {
    const { workspace, session, debugMode, systemPromptPreset } = this.#config;
    if (systemPromptPreset === 'mini') return getMiniAgentSystemPrompt(workspace.rootPath);
    const workingDirectory = session?.workingDirectory;
    return getSystemPrompt({
      workspaceRootPath: workspace.rootPath,
      backendName,
      preferences: this.formatPreferences(),
      logFilePath: debugMode?.enabled ? debugMode.logFilePath : undefined,
      workingDirectory,
      projectContextFiles: workingDirectory ? await this.#findContextFiles(workingDirectory) : [],
    });
  }

  /**
   * What stands in front of a message, a paragraph each. `sourceState` comes from the source manager, and `shellFolder` is
   * where the agent's shell starts.
   */
  buildContextParts(sourceState: string, shellFolder?: string): string[] {
    const { workspace, session, agentConfig, formatGoals } = this.#config;
    const sessionId = session?.id ?? `temp-${Date.now()}`;
    return [
      getDateTimeContext(),
      formatSessionState(sessionId, {
        plansFolderPath: getSessionPlansPath(workspace.rootPath, sessionId),
        dataFolderPath: getSessionDataPath(workspace.rootPath, sessionId),
      }),
      sourceState,
      formatWorkspaceCapabilities(workspace.rootPath),
      session
        ? getWorkingDirectoryContext(
            expandPath(session.workingDirectory) || getSessionPath(workspace.rootPath, session.id),
            !session.workingDirectory,
            shellFolder,
          )
        : '',
      agentConfig ? formatAgentContext(agentConfig, formatGoals) : '',
    ].filter(Boolean);
  }

  /** The user's preferences as they were when the session first asked for them. */
  formatPreferences(): string {
    return (this.#pinnedPreferences ??= formatPreferencesForPrompt());
  }

  /** For a conversation that begins anew. */
  clearPinnedPreferences(): void {
    this.#pinnedPreferences = undefined;
  }

  #findContextFiles(folder: string): Promise<string[]> {
    if (this.#contextFiles?.folder !== folder) {
      this.#contextFiles = { folder, paths: findAllProjectContextFiles(folder) };
    }
    return this.#contextFiles.paths;
  }
}

function formatWorkspaceCapabilities(workspaceRoot: string): string {
  return `<workspace_capabilities>
local-mcp: ${isLocalMcpEnabled(workspaceRoot) ? 'enabled (stdio subprocess servers supported)' : 'disabled (only HTTP/SSE servers)'}
</workspace_capabilities>`;
}

function formatAgentContext(agent: AgentIdentity, formatGoals: PromptBuilderConfig['formatGoals']): string {
  const goals = readGoals(formatGoals);
  return [
    '<agent_identity>',
    `name: ${asFact(agent.name)}`,
    `slug: ${asFact(agent.slug)}`,
    // The user's own instructions, which may have tags of their own.
    ...(agent.systemPrompt ? ['', agent.systemPrompt] : []),
    ...(agent.skillSlugs.length > 0 ? ['', `available_skills: ${agent.skillSlugs.map(asFact).join(', ')}`] : []),
    '</agent_identity>',
    ...(goals ? ['', goals] : []),
  ].join('\n');
}

/** An agent can work without its goals, so a fault in them is no reason to stop. */
function readGoals(formatGoals: PromptBuilderConfig['formatGoals']): string | null {
  try {
    return formatGoals?.() ?? null;
  } catch (error) {
    log.debug('Could not read the goals:', error);
    return null;
  }
}
