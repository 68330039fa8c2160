import type { Options, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import type { AbortReason, AgentEvent, McpServerConfig } from '@zorva-agent/core';
import {
  DEFAULT_MODEL,
  formatPreferencesForPrompt,
  getDefaultSummarizationModel,
  isClaudeModel,
} from '../../config/index.ts';
import { getSessionPath } from '../../sessions/index.ts';
import { reasonOf } from '../../validation/index.ts';
import { isLocalMcpEnabled } from '../../workspaces/index.ts';
import { ClaudeEventAdapter, getResultError } from '../backend/events/index.ts';
import type {
  AgentEventStream,
  BackendConfig,
  ChatOptions,
  LlmQuery,
  SentAttachment,
  ToolServer,
} from '../backend/types.ts';
import { BaseAgent } from '../base-agent.ts';
import { resetClaudeConfigCheck } from '../core/claude-config.ts';
import { filterMcpServersForMiniAgent, MINI_AGENT_TOOLS } from '../core/mini-agent.ts';
import {
  isConversationLost,
  isRuntimeConfigDamaged,
  mapSDKErrorToTypedError,
  type FailedRun,
} from '../errors/index.ts';
import { getLastApiError } from '../interceptor/index.ts';
import { getThinkingTokens } from '../thinking-levels.ts';
import { startClaudeRun, type ClaudeRun } from './claude-run.ts';
import { explainFailure } from './failure.ts';
import { createPreferencesServer } from './preferences-server.ts';
import { getShortAnswer } from './short-answer.ts';
import { linkSkillPlugins } from './skill-plugins.ts';
import { createToolGate } from './tool-gate.ts';
import { joinMessages, type Turn, type UserMessage } from './turn.ts';
import { buildUserMessage, isRuntimeCommand } from './user-message.ts';

const CONTEXT_WINDOW = 200_000;
const PREFERENCES_CHANGED =
  'Note: Your preferences changed since this session started. Start a new session to apply changes.';

/** An agent on the Claude runtime, which starts anew for each message. */
export class ClaudeAgent extends BaseAgent {
  readonly #sessionDir: string;
  #mcpServers: Record<string, McpServerConfig> = {};
  #apiServers: Record<string, ToolServer> = {};
  #turn: Turn | undefined;
  /** Of a turn that was stopped before the runtime had started. The next one brings it along. */
  #unheard: UserMessage | undefined;
  #hasToldOfPreferences = false;

  constructor(config: BackendConfig) {
    super({ ...config, model: config.session?.model || config.model }, DEFAULT_MODEL, CONTEXT_WINDOW);
    this.#sessionDir = getSessionPath(config.workspace.rootPath, this.agentSessionId);
  }

  async *chat(
    message: string,
    attachments: SentAttachment[] = [],
    { thinkingOverride }: ChatOptions = {},
  ): AgentEventStream {
    if (!message.trim() && attachments.length === 0) {
      yield { type: 'error', message: 'Cannot send empty message' };
      yield { type: 'complete' };
      return;
    }
    const thinkingLevel = thinkingOverride ?? (this.ultrathink ? 'max' : this.getThinkingLevel());
    const turn: Turn = { ...joinMessages(this.#unheard, { message, attachments }), thinkingLevel };
    this.#turn = turn;
    this.#unheard = undefined;
    try {
      if (this.#haveNewPreferences()) yield { type: 'info', message: PREFERENCES_CHANGED };
      yield* this.#answer(turn);
    } catch (error) {
      yield* this.#tellFailure(error);
    } finally {
      // The reader may have left in the middle of the turn.
      turn.run?.kill();
      this.refuseQuestions();
      this.ultrathink = false;
      this.#turn = undefined;
    }
  }

  isProcessing(): boolean {
    return this.#turn !== undefined;
  }

  forceAbort(reason: AbortReason = 'user_stop'): void {
    const turn = this.#turn;
    if (!turn || turn.stopReason) return;
    turn.stopReason = reason;
    // First, so that the runtime does not go on with the refusals.
    if (turn.isHeard) turn.run?.interrupt();
    else turn.run?.kill();
    this.refuseQuestions();
  }

  async abort(reason?: AbortReason): Promise<void> {
    const run = this.#turn?.run;
    this.forceAbort(reason);
    await run?.ended;
  }

  async runMiniCompletion(prompt: string): Promise<string | null> {
    const { miniModel: model } = this.config;
    if (!model) return null;
    try {
      return (await getShortAnswer({ prompt, model }, this.#connection)) || null;
    } catch (error) {
      this.debug(`[claude] No short answer: ${reasonOf(error)}`);
      return null;
    }
  }

  async queryLlm(query: LlmQuery): Promise<{ text: string }> {
    const model = query.model ?? this.config.miniModel ?? getDefaultSummarizationModel();
    return { text: await getShortAnswer({ ...query, model }, this.#connection) };
  }

  override clearHistory(): void {
    super.clearHistory();
    this.#unheard = undefined;
    this.#hasToldOfPreferences = false;
  }

  override setSourceServers(
    mcpServers: Record<string, McpServerConfig>,
    apiServers: Record<string, ToolServer>,
    intendedSlugs?: string[],
  ): void {
    super.setSourceServers(mcpServers, apiServers, intendedSlugs);
    this.#mcpServers = mcpServers;
    this.#apiServers = apiServers;
  }

  override destroy(): void {
    this.forceAbort('internal_error');
    this.#turn?.run?.kill();
    super.destroy();
  }

  get #connection() {
    const { connectionSlug, session, envOverrides } = this.config;
    return { connectionSlug: connectionSlug ?? session?.llmConnection, envOverrides };
  }

  /** The runtime keeps the conversation under this folder. */
  get #cwd(): string {
    return this.config.session?.sdkCwd ?? this.#sessionDir;
  }

  /** True once: the system prompt stays as it is. */
  #haveNewPreferences(): boolean {
    const isNews =
      !this.#hasToldOfPreferences && formatPreferencesForPrompt() !== this.promptBuilder.formatPreferences();
    this.#hasToldOfPreferences ||= isNews;
    return isNews;
  }

  async *#answer(turn: Turn): AgentEventStream {
    turn.isHeard = false;
    const run = await startClaudeRun({
      ...this.#connection,
      sessionDir: this.#sessionDir,
      message: this.#buildMessage(turn),
      options: await this.#buildOptions(turn),
    });
    turn.run = run;
    if (turn.stopReason) run.kill();
    const adapter = new ClaudeEventAdapter({
      sessionDir: this.#sessionDir,
      mapSDKError: (report) => mapSDKErrorToTypedError({ ...report, apiError: getLastApiError(run.id) }),
    });
    let failure: unknown = new Error('The agent ended without an answer');
    try {
      for await (const message of run.messages) {
        turn.isHeard ||= message.type === 'system' && message.subtype === 'init';
        const isResult = message.type === 'result';
        if (isResult && turn.stopReason) break;
        const error = getResultError(message);
        if (error !== null && isConversationLost({ error, stderr: '' })) continue; // The SDK throws it, too.
        this.#keepConversationId(message.session_id);
        if (isResult) {
          turn.run = undefined;
          run.close();
        }
        for (const event of adapter.adapt(message)) {
          const told = await this.#activateSource(event, turn);
          yield told;
          if (told.type === 'source_activated') return;
        }
        if (isResult) return;
      }
    } catch (error) {
      failure = error;
    }

    run.kill();
    yield* adapter.flushPending();
    if (turn.stopReason) {
      if (!turn.isHeard) this.#unheard = turn;
      if (turn.stopReason === 'user_stop') yield { type: 'status', message: 'Interrupted' };
      yield { type: 'complete' };
      return;
    }
    await run.ended;
    const note = turn.isRetry ? null : this.#prepareRetry(turn, { error: failure, stderr: run.stderr });
    if (note === null) return yield* this.#tellFailure(failure, run);
    yield { type: 'info', message: note };
    yield* this.#answer(turn);
  }

  /** Answers what the user reads of it; null when another try would end alike. */
  #prepareRetry(turn: Turn, end: Pick<FailedRun, 'error' | 'stderr'>): string | null {
    turn.isRetry = true;
    if (isConversationLost(end)) {
      turn.recoveryContext = this.recoverConversation();
      return 'Session expired, restoring context...';
    }
    if (!isRuntimeConfigDamaged(end)) return null;
    resetClaudeConfigCheck();
    return 'Repairing configuration file...';
  }

  async *#tellFailure(error: unknown, run?: ClaudeRun): AgentEventStream {
    const { connectionSlug } = this.#connection;
    yield { type: 'typed_error', error: await explainFailure({ error, run, cwd: this.#cwd, connectionSlug }) };
    yield { type: 'complete' };
  }

  #keepConversationId(id: string | undefined): void {
    if (!id || id === this.conversationId) return;
    this.conversationId = id;
    this.config.onSdkSessionIdUpdate?.(id);
  }

  /** The model may call a tool whose source is not switched on. Answers what to tell in place of the event. */
  async #activateSource(event: AgentEvent, { message, stopReason }: Turn): Promise<AgentEvent> {
    if (event.type !== 'tool_result' || !event.isError || stopReason || !this.onSourceActivationRequest) return event;
    const error = this.sourceManager.detectInactiveSourceToolError(event.toolName ?? '', event.result);
    if (!error) return event;
    const { sourceSlug } = error;
    try {
      const isActive = await this.onSourceActivationRequest(sourceSlug);
      if (isActive) return { type: 'source_activated', sourceSlug, originalMessage: message };
      const result = `Source "${sourceSlug}" could not be activated. It may require authentication. Please check the source status in the sources panel.`;
      return { ...event, result };
    } catch (failure) {
      this.debug(`[claude] Could not activate source "${sourceSlug}": ${reasonOf(failure)}`);
      return event;
    }
  }

  #buildMessage({ message, attachments, recoveryContext }: Turn): SDKUserMessage {
    if (attachments.length === 0 && isRuntimeCommand(message)) return buildUserMessage([], message.trim());
    const context = this.promptBuilder.buildContextParts(this.sourceManager.formatSourceState());
    return buildUserMessage(recoveryContext ? [...context, recoveryContext] : context, message, attachments);
  }

  async #buildOptions(turn: Turn): Promise<Options> {
    const { workspace, session, hookSystem } = this.config;
    const model = this.getModel();
    const isMini = this.isMiniAgent();
    const systemPrompt = await this.promptBuilder.buildSystemPrompt();
    const mcpServers = await this.#buildServers();
    const mayThink = isClaudeModel(model) && !isMini;
    return {
      ...createToolGate(
        async (id, name, input) =>
          turn.stopReason
            ? { kind: 'refuse', reason: 'The user has stopped you' }
            : this.judgeToolCall(`perm-${id}`, name, input, this.#cwd),
        hookSystem?.buildSdkHooks(),
      ),
      cwd: this.#cwd,
      resume: this.conversationId ?? undefined,
      includePartialMessages: true,
      model,
      maxThinkingTokens: mayThink ? getThinkingTokens(turn.thinkingLevel, model) : 0,
      // The newer models choose the number of tokens themselves.
      effort: mayThink && turn.thinkingLevel === 'max' ? 'max' : undefined,
      systemPrompt: isMini ? systemPrompt : { type: 'preset', preset: 'claude_code', append: systemPrompt },
      tools: isMini ? MINI_AGENT_TOOLS : { type: 'preset', preset: 'claude_code' },
      mcpServers: isMini ? filterMcpServersForMiniAgent(mcpServers) : mcpServers,
      plugins: linkSkillPlugins(this.#sessionDir, { workspace, workingDirectory: session?.workingDirectory }),
    };
  }

  async #buildServers(): Promise<NonNullable<Options['mcpServers']>> {
    const { workspace, createSessionTools, docsServerUrl } = this.config;
    const isLocalAllowed = isLocalMcpEnabled(workspace.rootPath);
    const sources = Object.entries(this.#mcpServers).filter(([, { type }]) => isLocalAllowed || type !== 'stdio');
    const session = await createSessionTools?.({
      onPlanSubmitted: (path) => this.onPlanSubmitted?.(path),
      onAuthRequest: (request) => this.onAuthRequest?.(request),
      queryFn: (query) => this.queryLlm(query),
    });
    return {
      preferences: await createPreferencesServer(),
      ...(session && { session }),
      ...(docsServerUrl && { 'zorva-agents-docs': { type: 'http', url: docsServerUrl } }),
      ...Object.fromEntries(sources),
      ...this.#apiServers,
    };
  }
}
