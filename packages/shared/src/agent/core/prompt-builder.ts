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

/** The builder reads these records again for every prompt, so that a change takes effect with the next message. */
export interface PromptBuilderConfig {
  workspace: Workspace;
  session?: Pick<SessionPersistentFields, 'id' | 'workingDirectory'>;
  debugMode?: { enabled: boolean; logFilePath?: string };
  /** "mini" is the preset of agents that make one quick edit to a configuration file. */
  systemPromptPreset?: string;
  /** The agent that the user has defined for this session, with its own name, instructions and skills. */
  agentConfig?: AgentIdentity;
  /** Returns that agent's goals as a block, or null when it has none. */
  formatGoals?: () => string | null;
}

type AgentIdentity = Pick<AgentDefinition, 'name' | 'slug' | 'systemPrompt' | 'skillSlugs'>;

/** Builds the system prompt, and the context that comes before each message. */
export class PromptBuilder {
  readonly #config: PromptBuilderConfig;
  #pinnedPreferences: string | undefined;
  #contextFiles: { folder: string; paths: Promise<string[]> } | undefined;

  constructor(config: PromptBuilderConfig) {
    this.#config = config;
  }

  /**
   * Returns the session's system prompt. It changes only with the working directory, because any change makes the
   * provider's cache of the conversation useless.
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
   * Returns the paragraphs that come before a message. `sourceState` comes from the source manager, and `shellFolder`
   * is the folder in which the agent's shell starts.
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

  /** Returns the user's preferences as they were at the first call, so that the system prompt does not change. */
  formatPreferences(): string {
    return (this.#pinnedPreferences ??= formatPreferencesForPrompt());
  }

  /** Reads the preferences and the project's files again for the next prompt. Called when a new conversation begins. */
  startAnew(): void {
    this.#pinnedPreferences = undefined;
    this.#contextFiles = undefined;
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
    // Not escaped, because the user's own instructions can contain tags.
    ...(agent.systemPrompt ? ['', agent.systemPrompt] : []),
    ...(agent.skillSlugs.length > 0 ? ['', `available_skills: ${agent.skillSlugs.map(asFact).join(', ')}`] : []),
    '</agent_identity>',
    ...(goals ? ['', goals] : []),
  ].join('\n');
}

/** Returns null when the goals cannot be read, because the agent can work without them. */
function readGoals(formatGoals: PromptBuilderConfig['formatGoals']): string | null {
  try {
    return formatGoals?.() ?? null;
  } catch (error) {
    log.debug('Could not read the goals:', error);
    return null;
  }
}
