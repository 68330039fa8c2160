import type { LlmConnection } from '@zorva-agent/core';
import { configureSessionTools } from '@zorva-agent/session-tools-core';
import {
  createBackend,
  createBackendFromConnection,
  resolveSessionConnection,
  type AgentBackend,
  type BackendConfig,
} from '@zorva-agent/shared/agent';
import { formatGoalsForPrompt, loadAgent } from '@zorva-agent/shared/agents';
import { replaceRefusedOAuthToken } from '@zorva-agent/shared/auth-state';
import { DOCS_SERVER_URL } from '@zorva-agent/shared/branding';
import { getMiniModel } from '@zorva-agent/shared/config';
import { createLogger, perf } from '@zorva-agent/shared/utils';
import { loadWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import { getLogFilePath, isDebugMode } from '../../logger.ts';
import { fitModel } from '../session/fitting-model.ts';
import { endSpareAgent, type ManagedSession } from '../session/managed-session.ts';
import { persistSession } from '../storage/persistence.ts';
import { connectAgent, createConversationCallbacks } from './agent-callbacks.ts';
import { connectSources } from './source-servers.ts';

const log = createLogger('session');

type HookSystemOf = (workspaceId: string) => BackendConfig['hookSystem'];

/**
 * Creates the agents of sessions. Keys and settings are passed to each agent directly, and not through `process.env`,
 * because all agents share that.
 */
export class SessionAgents {
  readonly #hookSystemOf?: HookSystemOf;
  readonly #listSessions?: () => ManagedSession[];

  constructor(hookSystemOf?: HookSystemOf, listSessions?: () => ManagedSession[]) {
    this.#hookSystemOf = hookSystemOf;
    this.#listSessions = listSessions;
  }

  /**
   * Returns the session's agent with its current sources, ready for a turn. The agent is created for the first turn. It
   * reads and refreshes its credentials itself whenever it starts its runtime.
   */
  async getOrCreateAgent(session: ManagedSession): Promise<AgentBackend> {
    const create = () => this.#createAgent(session);
    const agent = (session.agent ??= perf.measureSync('agent.create', create, { sessionId: session.id }));
    await connectSources(agent, session.workspace.rootPath, session.enabledSourceSlugs);
    return agent;
  }

  /**
   * Starts the session's runtime while the user types a message. If the session has no agent yet, a spare one is created
   * for this. `isWanted` returns false when the runtime is no longer needed.
   */
  async prepareAgent(session: ManagedSession, isWanted: () => boolean): Promise<void> {
    const current = () => session.agent ?? session.spareAgent?.agent;
    const agent = session.agent ?? this.#provideSpareAgent(session, findConnection(session));
    await connectSources(agent, session.workspace.rootPath, session.enabledSourceSlugs);
    if (isWanted() && current() === agent) agent.prepare();
  }

  /** Renews credentials that the provider has refused. Throws when the user has to sign in again. */
  async refreshCredentials(session: ManagedSession): Promise<void> {
    const connection = findConnection(session);
    // An API key cannot be renewed. The user may have corrected it in the meantime, so the caller tries again.
    if (connection?.authType !== 'oauth') return;
    if (!(await replaceRefusedOAuthToken(connection)))
      throw new Error(`「${connection.name}」にサインインしていません。設定で接続を再認証してください。`);
  }

  /** Creates an agent for one short task outside the conversation, on the session's connection. */
  async createHeadlessAgent(session: ManagedSession): Promise<AgentBackend> {
    return createOnConnection(session, findConnection(session), { isHeadless: true });
  }

  #createAgent(session: ManagedSession): AgentBackend {
    const connection = findConnection(session);
    // The connection may have changed since the last agent, so it may no longer offer the session's model.
    const model = fitModel(session.model, connection);
    if (model !== session.model) {
      session.model = model;
      persistSession(session);
      session.tell({ type: 'session_model_changed', model: model ?? null });
    }
    const agent = this.#provideSpareAgent(session, connection);
    session.spareAgent = undefined;
    if (connection && !session.connectionLocked) {
      // Without this event, windows would still offer the models of the default connection.
      if (session.llmConnection !== connection.slug) {
        session.tell({ type: 'connection_changed', connectionSlug: connection.slug });
      }
      Object.assign(session, { llmConnection: connection.slug, connectionLocked: true });
      persistSession(session);
    }
    log.info(`Session ${session.id} has an agent on ${connection?.slug ?? 'no connection'}`);
    return agent;
  }

  /**
   * Returns the session's spare agent, or creates it. An existing one is replaced if a new one would differ. Nothing is
   * stored or shown, because the user may never send the message.
   */
  #provideSpareAgent(session: ManagedSession, connection: LlmConnection | null): AgentBackend {
    const { id, createdAt, sdkSessionId, workingDirectory, permissionMode, workspace } = session;
    const workspaceRootPath = workspace.rootPath;
    const fields: Partial<BackendConfig> = {
      session: { id, workspaceRootPath, createdAt, sdkSessionId, workingDirectory, permissionMode },
      thinkingLevel: session.thinkingLevel,
      systemPromptPreset: session.systemPromptPreset,
      debugMode: { enabled: isDebugMode, logFilePath: getLogFilePath() },
      docsServerUrl: DOCS_SERVER_URL,
      ...configureSessionTools({
        sessionId: id,
        workspacePath: workspaceRootPath,
        workspaceId: workspace.id,
        agentSlug: session.agentSlug ?? null,
      }),
      hookSystem: { buildSdkHooks: () => this.#hookSystemOf?.(workspace.id)?.buildSdkHooks() ?? {} },
      ...describeOwner(session),
      ...createConversationCallbacks(session),
    };
    const model = fitModel(session.model, connection);
    // The mode is left out, because it can be changed in an existing agent.
    const description = JSON.stringify([fields, connection, model, workspace], (field, value: unknown) =>
      field === 'permissionMode' ? undefined : value,
    );
    if (session.spareAgent?.description === description) {
      if (permissionMode) session.spareAgent.agent.setPermissionMode(permissionMode);
      return session.spareAgent.agent;
    }
    endSpareAgent(session);
    const agent = createOnConnection(session, connection, fields);
    connectAgent(session, agent, this.#listSessions);
    session.spareAgent = { agent, description };
    return agent;
  }
}

/**
 * The application can start a session by itself for an agent that the user has defined, for example on a schedule.
 * Returns the instructions and goals of that agent, or nothing if the user has started the session.
 */
function describeOwner({ workspace, agentSlug }: ManagedSession): Pick<BackendConfig, 'agentConfig' | 'formatGoals'> {
  const agentConfig = agentSlug ? loadAgent(workspace.id, agentSlug) : null;
  return agentConfig ? { agentConfig, formatGoals: () => formatGoalsForPrompt(workspace.id, agentConfig.slug) } : {};
}

function findConnection({ workspace, llmConnection }: ManagedSession): LlmConnection | null {
  const { defaultLlmConnection } = loadWorkspaceConfig(workspace.rootPath)?.defaults ?? {};
  return resolveSessionConnection(llmConnection, defaultLlmConnection);
}

function createOnConnection(
  session: ManagedSession,
  connection: LlmConnection | null,
  fields: Partial<BackendConfig> = {},
): AgentBackend {
  const { workspace } = session;
  const model = fitModel(session.model, connection);
  const config = { provider: 'anthropic', workspace, model, ...fields } as const;
  // Without a connection, the agent answers every message with the error that the user is not signed in.
  if (!connection) return createBackend(config);
  const miniModel = getMiniModel(connection) ?? model ?? connection.defaultModel ?? undefined;
  return createBackendFromConnection(connection.slug, { ...config, miniModel });
}
