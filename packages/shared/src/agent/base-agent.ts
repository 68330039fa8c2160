import type {
  AbortReason,
  AgentEvent,
  AuthRequest,
  BasePermissionRequest,
  LoadedSource,
  McpServerConfig,
  PermissionMode,
  ThinkingLevel,
  Workspace,
} from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { loadConfigDefaults } from '../defaults/index.ts';
import { handleLargeResponse, type ToolContext } from '../mcp/index.ts';
import { buildRecoveryContext, buildRegenerateTitlePrompt, buildTitlePrompt, validateTitle } from '../prompts/index.ts';
import { getSessionDataPath, getSessionPlansPath } from '../sessions/index.ts';
import { noteSilentServer } from '../source-servers/index.ts';
import { debug, findToolSource, firstFreeName, toServerName } from '../utils/index.ts';
import type {
  AgentEventStream,
  BackendConfig,
  ChatOptions,
  LlmCallResult,
  LlmQuery,
  SentAttachment,
  SessionScopedToolCallbacks,
} from './backend/types.ts';
import { createConfigWatcherManager, type ConfigWatcherManager } from './core/config-watcher-manager.ts';
import { PromptBuilder } from './core/prompt-builder.ts';
import { SourceManager } from './core/source-manager.ts';
import { prepareToolInput, type PreparedInput } from './core/tool-input.ts';
import { UsageTracker, type UsageUpdate } from './core/usage-tracker.ts';
import { parseMcpName, type ToolHints } from './gate/index.ts';
import { callLlmForSession } from './llm-tool/index.ts';
import { initializeModeState } from './mode-manager.ts';
import { PermissionManager } from './permission-manager.ts';
import { DEFAULT_THINKING_LEVEL } from './thinking-levels.ts';

/** What a session needs of its agent, whichever runtime it runs on. */
export type AgentBackend = BaseAgent;

interface PendingQuestion {
  request: BasePermissionRequest;
  answer: (isAllowed: boolean) => void;
}

/**
 * What all agents share. One agent serves one session; a runtime's own class adds how it speaks with its model.
 */
export abstract class BaseAgent {
  // Who made the agent sets these. What is not set is not told.

  /** Answered through `respondToPermission`. Without it, every question is answered "no". */
  onPermissionRequest?: (request: BasePermissionRequest) => void;
  /** The question waits no more: it was answered, or refused with the end of its turn. */
  onPermissionResolved?: (requestId: string) => void;
  onPermissionModeChange?: (mode: PermissionMode) => void;
  onPlanSubmitted?: (planPath: string) => void;
  onAuthRequest?: (request: AuthRequest) => void;
  /** The model wants a source that the session has not enabled. Answers whether its tools are there now. */
  onSourceActivationRequest?: (slug: string) => Promise<boolean>;
  onUsageUpdate?: (update: UsageUpdate) => void;
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  /** The source's server does not answer, and is left out for some minutes. */
  onSourceSilent?: (name: string) => void;
  /** Somebody has broken one of the files that the agent works with, such as the agent itself by a command. */
  onConfigValidationError?: (file: string, errors: string[]) => void;

  protected readonly config: BackendConfig;
  /** The application's, not the runtime's. */
  protected readonly agentSessionId: string;
  /** The runtime's own id of the conversation, by which it goes on with it. */
  protected conversationId: string | null;
  protected readonly permissionManager: PermissionManager;
  protected readonly sourceManager = new SourceManager();
  protected readonly promptBuilder: PromptBuilder;
  protected readonly usageTracker = new UsageTracker({ onUsageUpdate: (update) => this.onUsageUpdate?.(update) });
  /** The next turn thinks as hard as it can. */
  protected ultrathink = false;
  #model: string;
  #thinkingLevel: ThinkingLevel;
  readonly #endMode: () => void;
  #configWatcher: ConfigWatcherManager | undefined;
  readonly #questions = new Map<string, PendingQuestion>();
  readonly #askedIds = new Set<string>();

  constructor(config: BackendConfig, defaultModel: string) {
    // The session's record changes here, and its maker's must not.
    this.config = { ...config, session: config.session && { ...config.session } };
    const { workspace, session } = this.config;
    this.agentSessionId = session?.id ?? `agent-${Date.now()}`;
    this.conversationId = session?.sdkSessionId ?? null;
    this.#model = config.model || defaultModel;
    this.#thinkingLevel = config.thinkingLevel ?? DEFAULT_THINKING_LEVEL;
    this.promptBuilder = new PromptBuilder(this.config);
    this.permissionManager = new PermissionManager({
      sessionId: this.agentSessionId,
      workspaceRootPath: workspace.rootPath,
      plansFolderPath: getSessionPlansPath(workspace.rootPath, this.agentSessionId),
      dataFolderPath: getSessionDataPath(workspace.rootPath, this.agentSessionId),
      getActiveSourceSlugs: () => this.sourceManager.getActiveSlugs(),
      getWorkingDirectory: () => this.config.session?.workingDirectory,
    });
    this.#endMode = initializeModeState(
      this.agentSessionId,
      session?.permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode,
      (mode) => this.onPermissionModeChange?.(mode),
    );
    this.startConfigWatcher();
  }

  startConfigWatcher(): void {
    const { workspace, isHeadless } = this.config;
    this.#configWatcher ??= createConfigWatcherManager(
      { workspaceRootPath: workspace.rootPath, isHeadless },
      {
        onSourceChange: (slug, source) => this.onSourceChange?.(slug, source),
        onSourcesListChange: (sources) => this.onSourcesListChange?.(sources),
        onValidationError: (file, errors) => this.onConfigValidationError?.(file, errors),
      },
    );
  }

  stopConfigWatcher(): void {
    this.#configWatcher?.stop();
    this.#configWatcher = undefined;
  }

  /** Runs one turn. There is one at a time. */
  abstract chat(message: string, attachments?: SentAttachment[], options?: ChatOptions): AgentEventStream;
  abstract isProcessing(): boolean;
  /** Stops the running turn at once. The reason decides what its events still tell. */
  abstract forceAbort(reason?: AbortReason): void;
  /** Stops the running turn, and waits until it has ended. */
  abstract abort(reason?: AbortReason): Promise<void>;
  /** One short answer of the small model, without tools. Null when that fails. */
  abstract runMiniCompletion(prompt: string): Promise<string | null>;
  abstract queryLlm(query: LlmQuery): Promise<{ text: string }>;

  getModel(): string {
    return this.#model;
  }

  /** From the next turn on, as all settings. */
  setModel(model: string): void {
    this.#model = model;
  }

  getThinkingLevel(): ThinkingLevel {
    return this.#thinkingLevel;
  }

  setThinkingLevel(level: ThinkingLevel): void {
    this.#thinkingLevel = level;
  }

  setUltrathinkOverride(isOn: boolean): void {
    this.ultrathink = isOn;
  }

  getPermissionMode(): PermissionMode {
    return this.permissionManager.getPermissionMode();
  }

  setPermissionMode(mode: PermissionMode): void {
    this.permissionManager.setPermissionMode(mode);
  }

  cyclePermissionMode(): PermissionMode {
    return this.permissionManager.cyclePermissionMode();
  }

  getWorkspace(): Workspace {
    return this.config.workspace;
  }

  getSessionId(): string | null {
    return this.conversationId;
  }

  setSessionId(id: string | null): void {
    this.conversationId = id || null;
  }

  /** The next turn begins a new conversation. */
  clearHistory(): void {
    this.conversationId = null;
    this.sourceManager.resetSeenSources();
    this.usageTracker.reset();
    this.promptBuilder.clearPinnedPreferences();
  }

  updateWorkingDirectory(folder: string): void {
    if (this.config.session) this.config.session.workingDirectory = folder;
  }

  /** Only before the first turn: the runtime keeps its transcript there. */
  updateSdkCwd(folder: string): void {
    if (this.config.session) this.config.session.sdkCwd = folder;
  }

  /** `intendedSlugs` are the sources that the user has enabled, also those whose server could not be built. */
  setSourceServers(
    mcpServers: Record<string, McpServerConfig>,
    apiServers: Record<string, unknown>,
    intendedSlugs?: string[],
  ): void {
    this.sourceManager.updateActiveState(Object.keys(mcpServers), Object.keys(apiServers), intendedSlugs);
  }

  getActiveSourceSlugs(): string[] {
    return [...this.sourceManager.getIntendedSlugs()];
  }

  isSourceServerActive(slug: string): boolean {
    return this.sourceManager.isSourceActive(slug);
  }

  getAllSources(): LoadedSource[] {
    return this.sourceManager.getAllSources();
  }

  setAllSources(sources: LoadedSource[]): void {
    this.sourceManager.setAllSources(sources);
  }

  /** The next message introduces the source to the model again. */
  markSourceUnseen(slug: string): void {
    this.sourceManager.markSourceUnseen(slug);
  }

  isMiniAgent(): boolean {
    return this.config.systemPromptPreset === 'mini';
  }

  async generateTitle(message: string): Promise<string | null> {
    return validateTitle(await this.runMiniCompletion(buildTitlePrompt(message)));
  }

  /** Somebody waits for this one: it fails with the provider's reason. */
  async regenerateTitle(recentUserMessages: string[], lastAssistantResponse: string): Promise<string | null> {
    const prompt = buildRegenerateTitlePrompt(recentUserMessages, lastAssistantResponse);
    return validateTitle((await this.queryLlm({ prompt })).text);
  }

  /** For the tools of sources, whose long answers the session's own connection sums up. */
  getSummarizeCallback(): (prompt: string) => Promise<string | null> {
    return (prompt) => this.runMiniCompletion(prompt);
  }

  /** What the model gets in place of a tool's answer; null when it can have the answer itself. */
  handleLargeToolResult(text: string, sessionPath: string, context: ToolContext): Promise<string | null> {
    return handleLargeResponse({ text, sessionPath, context, summarize: this.getSummarizeCallback() });
  }

  /** The user's answer. One to a question that waits no more is ignored. */
  respondToPermission(requestId: string, isAllowed: boolean, isAlways = false): void {
    const question = this.#questions.get(requestId);
    if (!question) return;
    this.#questions.delete(requestId);
    if (isAllowed && isAlways) this.permissionManager.alwaysAllow(question.request.toolName, question.request.input);
    question.answer(isAllowed);
    this.onPermissionResolved?.(requestId);
  }

  /** The turn goes on when the user has answered. */
  get hasOpenQuestions(): boolean {
    return this.#questions.size > 0;
  }

  /** For a window that has come later. The others know the questions by their ids. */
  repeatQuestions(): void {
    for (const { request } of this.#questions.values()) this.onPermissionRequest?.(request);
  }

  destroy(): void {
    this.refuseQuestions();
    this.stopConfigWatcher();
    this.#endMode();
  }

  dispose(): void {
    this.destroy();
  }

  /**
   * Every call of a tool passes here before it runs in the folder. The user may be asked: then the answer comes to the
   * request id, and takes its time.
   */
  protected async judgeToolCall(
    requestId: string,
    toolName: string,
    toolInput: unknown,
    cwd: string,
  ): Promise<PreparedInput> {
    const { workspace, session, agentConfig } = this.config;
    const context = {
      workspace,
      workingDirectory: session?.workingDirectory,
      skillSlugs: agentConfig?.skillSlugs,
      cwd,
    };
    const prepared = prepareToolInput(toolName, toolInput, context);
    const input = (prepared.kind === 'ready' && prepared.updatedInput) || toolInput;
    const hints = this.getPermissionMode() === 'safe' ? await this.#findToolHints(toolName) : undefined;
    const judgement = this.permissionManager.evaluateToolCall(toolName, input, cwd, hints);
    if (judgement.kind === 'refuse') return { kind: 'refuse', reason: `[ERROR] ${judgement.reason}` };
    if (judgement.kind === 'allow' || prepared.kind === 'refuse') return prepared;
    const { type, command } = judgement;
    const what = { bash: 'Execute', file_write: toolName, mcp_mutation: 'MCP', api_mutation: 'MCP' }[
      type ?? 'file_write'
    ];
    const request: BasePermissionRequest = { requestId, toolName, type, command, description: `${what}: ${command}` };
    if (!this.permissionManager.canAlwaysAllow(toolName, input)) request.isOnceOnly = true;
    return (await this.askUser(request, input)) ? prepared : { kind: 'refuse', reason: 'User denied permission' };
  }

  /** It has started and not answered: the next turns are without it. `name` is the server's, `servers` go by their slugs. */
  protected leaveOutServer(name: string, servers: Record<string, McpServerConfig>): void {
    const [slug, server] = Object.entries(servers).find(([slug]) => toServerName(slug) === name) ?? [];
    if (!slug || !server) return;
    noteSilentServer(server);
    this.onSourceSilent?.(this.getAllSources().find(({ config }) => config.slug === slug)?.config.name ?? slug);
  }

  /** What a source's server says of its tool. */
  protected async readToolHints(_server: string, _tool: string): Promise<ToolHints> {
    return {};
  }

  /** Without an answer the tool's name decides. */
  async #findToolHints(toolName: string): Promise<ToolHints | undefined> {
    const { server, tool } = parseMcpName(toolName) ?? {};
    if (!server || !tool || !findToolSource(toolName, this.sourceManager.getActiveSlugs())) return undefined;
    try {
      return await this.readToolHints(server, tool);
    } catch (error) {
      debug(`[permissions] ${server} does not say what ${tool} does: ${reasonOf(error)}`);
      return undefined;
    }
  }

  /** Waits for the user, however long that takes. */
  protected askUser(request: BasePermissionRequest, toolInput: unknown): Promise<boolean> {
    if (!this.onPermissionRequest) return Promise.resolve(false);
    // The model's provider chooses the ids. With one for two calls, the yes to the first would let the second run.
    const requestId = firstFreeName(request.requestId, (id) => this.#askedIds.has(id));
    this.#askedIds.add(requestId);
    return new Promise((answer) => {
      const question = { request: { ...request, requestId, input: toolInput }, answer };
      this.#questions.set(requestId, question);
      this.onPermissionRequest?.(question.request);
    });
  }

  /** For a turn that ends: nobody will answer its questions, and what they ask for must not run. */
  protected refuseQuestions(): void {
    for (const requestId of this.#questions.keys()) this.respondToPermission(requestId, false);
  }

  /** Counts the tokens that a turn's events tell of, so that its end tells what the turn has used. */
  protected async *countTokens(events: AgentEventStream): AgentEventStream {
    for await (const event of events) yield this.#countTokens(event);
  }

  #countTokens(event: AgentEvent): AgentEvent {
    if (event.type !== 'usage_update' && event.type !== 'complete') return event;
    const contextWindow = event.usage?.contextWindow;
    if (contextWindow && contextWindow !== this.usageTracker.getContextWindow()) {
      this.usageTracker.setContextWindow(contextWindow);
    }
    if (event.type === 'complete') {
      const usage = event.usage ?? this.usageTracker.getTurnUsage();
      this.usageTracker.recordTurnComplete(usage);
      return { ...event, usage };
    }
    const { inputTokens, outputTokens, cacheReadTokens = 0, cacheCreationTokens = 0 } = event.usage;
    this.usageTracker.recordMessageUsage({
      inputTokens: inputTokens - cacheReadTokens - cacheCreationTokens,
      outputTokens,
      cacheReadTokens,
      cacheCreationTokens,
    });
    return event;
  }

  /** A session tool that runs outside this process has succeeded. */
  protected async handleSessionMcpToolCompletion(toolName: string, args: unknown): Promise<void> {
    await this.config.replaySessionTool?.(toolName, args, this.sessionToolCallbacks);
  }

  /** What "call_llm" answers to this input. */
  protected answerLlmCall(input: unknown, signal: AbortSignal): Promise<LlmCallResult> {
    return callLlmForSession(input, this.config, (query) => this.queryLlm(query), signal);
  }

  protected get sessionToolCallbacks(): SessionScopedToolCallbacks {
    return {
      onPlanSubmitted: (path) => this.onPlanSubmitted?.(path),
      onAuthRequest: (request) => this.onAuthRequest?.(request),
      callLlm: (input, signal) => this.answerLlmCall(input, signal),
    };
  }

  /** The runtime has lost the conversation. Answers what a new one has to know of it; null when that is nothing. */
  protected recoverConversation(): string | null {
    this.clearHistory();
    this.config.onSdkSessionIdCleared?.();
    return buildRecoveryContext(this.config.getRecoveryMessages?.());
  }
}
