import type {
  AbortReason,
  AuthRequest,
  BasePermissionRequest,
  LoadedSource,
  PermissionMode,
  ThinkingLevel,
  Workspace,
} from '@zorva-agent/core';
import { loadConfigDefaults } from '../defaults/index.ts';
import { handleLargeResponse, type ToolContext } from '../mcp/index.ts';
import { buildRecoveryContext, buildRegenerateTitlePrompt, buildTitlePrompt, validateTitle } from '../prompts/index.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../sessions/index.ts';
import type { SourceServers } from '../source-servers/index.ts';
import { expandPath, isFolder } from '../utils/index.ts';
import { ConversationMemory } from './backend/conversation-memory.ts';
import type {
  AgentEventStream,
  BackendConfig,
  ChatOptions,
  LlmCallResult,
  LlmQuery,
  SentAttachment,
  SessionScopedToolCallbacks,
  TurnRequest,
} from './backend/types.ts';
import { AgentServers } from './core/agent-servers.ts';
import { createConfigWatcherManager, type ConfigWatcherManager } from './core/config-watcher-manager.ts';
import { PromptBuilder } from './core/prompt-builder.ts';
import { SourceManager } from './core/source-manager.ts';
import { ToolJudge } from './core/tool-judge.ts';
import { UsageTracker, type UsageUpdate } from './core/usage-tracker.ts';
import type { ToolHints } from './gate/index.ts';
import { callLlmForSession } from './llm-tool/index.ts';
import { initializeModeState } from './mode-manager.ts';
import { PermissionManager } from './permission-manager.ts';
import { isRuntimeCommand } from './runtime-commands.ts';
import { DEFAULT_THINKING_LEVEL } from './thinking-levels.ts';

/** The agent of a session, for any runtime. */
export type AgentBackend = BaseAgent;

/**
 * The part that all agents share. An agent serves one session. Each runtime has a subclass, which talks to its model.
 */
export abstract class BaseAgent {
  // Optional callbacks, set by the agent's creator.

  /**
   * Receives a question for the user. The answer comes through `respondToPermission`. Without this callback, every
   * question is answered with "no".
   */
  onPermissionRequest?: (request: BasePermissionRequest) => void;
  /** Called when a question was answered, or refused because its turn has ended. */
  onPermissionResolved?: (requestId: string) => void;
  onPermissionModeChange?: (mode: PermissionMode) => void;
  onPlanSubmitted?: (planPath: string) => void;
  onAuthRequest?: (request: AuthRequest) => void;
  /**
   * Called when the model needs a source that the session has not enabled. Returns whether the source's tools are
   * available now.
   */
  onSourceActivationRequest?: (slug: string) => Promise<boolean>;
  onUsageUpdate?: (update: UsageUpdate) => void;
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  /** Called when the chosen working folder was renamed, moved or deleted. The session then works in its own folder. */
  onFolderMissing?: (folder: string) => void;
  /** Called when a source's server does not respond. The server is left out for some minutes. */
  onSourceSilent?: (name: string) => void;
  /** Called when a source's server cannot be reached. The next turn tries it again. */
  onSourceUnreachable?: (name: string) => void;
  /**
   * Called when one of the agent's configuration files has become invalid, for example through a command of the agent
   * itself.
   */
  onConfigValidationError?: (file: string, errors: string[]) => void;

  protected readonly config: BackendConfig;
  /** The application's session id. The runtime's conversation has an id of its own. */
  protected readonly agentSessionId: string;
  protected readonly sessionDir: string;
  protected readonly conversation: ConversationMemory;
  protected readonly permissionManager: PermissionManager;
  protected readonly toolJudge: ToolJudge;
  protected readonly sourceManager = new SourceManager();
  protected readonly servers: AgentServers;
  protected readonly promptBuilder: PromptBuilder;
  protected readonly usageTracker = new UsageTracker({ onUsageUpdate: (update) => this.onUsageUpdate?.(update) });
  #model: string;
  #thinkingLevel: ThinkingLevel;
  /** Makes the next turn use the highest thinking level. */
  #ultrathink = false;
  #isProcessing = false;
  #hasBegun = false;
  #missingFolder: string | undefined;
  readonly #endMode: () => void;
  #configWatcher: ConfigWatcherManager | undefined;

  constructor(config: BackendConfig, defaultModel: string) {
    const connectionSlug = config.connectionSlug ?? config.session?.llmConnection;
    // A copy, because the agent changes its session's record and the creator's record must stay unchanged.
    this.config = { ...config, connectionSlug, session: config.session && { ...config.session } };
    const { workspace, session } = this.config;
    this.agentSessionId = session?.id ?? `agent-${Date.now()}`;
    this.sessionDir = getSessionPath(workspace.rootPath, this.agentSessionId);
    this.conversation = new ConversationMemory(this.config);
    this.servers = new AgentServers(this, this.config);
    this.#model = session?.model || config.model || defaultModel;
    this.#thinkingLevel = config.thinkingLevel ?? DEFAULT_THINKING_LEVEL;
    this.promptBuilder = new PromptBuilder(this.config);
    this.permissionManager = new PermissionManager({
      sessionId: this.agentSessionId,
      workspaceRootPath: workspace.rootPath,
      plansFolderPath: getSessionPlansPath(workspace.rootPath, this.agentSessionId),
      dataFolderPath: getSessionDataPath(workspace.rootPath, this.agentSessionId),
      harmlessSessionTools: config.harmlessSessionTools,
      getActiveSourceSlugs: () => this.sourceManager.getActiveSlugs(),
      getWorkingDirectory: () => this.config.session?.workingDirectory,
    });
    const { permissionManager, sourceManager } = this;
    this.toolJudge = new ToolJudge(this, { config: this.config, permissionManager, sourceManager });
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

  /**
   * Starts the runtime for a message that the user is typing, if the runtime takes long to start. This has no visible
   * effect. Call it again while the user types, because the settings may have changed.
   */
  prepare(): void {}

  /** Called when the message will not be sent soon. */
  endPreparation(): void {}

  /** Runs one turn. Call it again only after the previous turn has ended. */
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
    // Reads the preferences and project files again, because they may have changed since the runtime was prepared.
    if (!this.#hasBegun) this.promptBuilder.startAnew();
    this.#hasBegun = true;
    this.#warnOfMissingFolder();
    const said = { message, attachments };
    const isCommand = attachments.length === 0 && isRuntimeCommand(message);
    const turn = this.runTurn({
      ...(isCommand ? said : this.conversation.withUndelivered(said)),
      originalMessage: message,
      isCommand,
      thinkingLevel: thinkingOverride ?? (this.#ultrathink ? 'max' : this.#thinkingLevel),
    });
    this.#isProcessing = true;
    try {
      for await (const event of turn) yield this.usageTracker.count(event);
    } finally {
      // The caller can stop reading in the middle of a turn. Tool calls that wait for the user's answer must then not
      // run.
      this.toolJudge.refuseQuestions();
      this.#ultrathink = false;
      this.#isProcessing = false;
    }
  }

  isProcessing(): boolean {
    return this.#isProcessing;
  }

  protected abstract runTurn(request: TurnRequest): AgentEventStream;
  /** Stops the running turn at once. The reason decides which events follow. */
  abstract forceAbort(reason?: AbortReason): void;
  /** Stops the running turn and waits until it has ended. */
  abstract abort(reason?: AbortReason): Promise<void>;
  /** Asks the small model for a short answer, without tools. Returns null if the query fails. */
  abstract runMiniCompletion(prompt: string): Promise<string | null>;
  abstract queryLlm(query: LlmQuery): Promise<{ text: string }>;

  getModel(): string {
    return this.#model;
  }

  /** Takes effect with the next turn. */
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
    this.#ultrathink = isOn;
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
    return this.conversation.id;
  }

  setSessionId(id: string | null): void {
    this.conversation.id = id || null;
  }

  /** Makes the next turn start a new conversation. */
  clearHistory(): void {
    this.conversation.clear();
    this.sourceManager.resetSeenSources();
    this.usageTracker.reset();
    this.promptBuilder.startAnew();
  }

  updateWorkingDirectory(folder: string): void {
    if (this.config.session) this.config.session.workingDirectory = folder;
  }

  /** `intendedSlugs` are the sources that the user has enabled, including those whose server could not be created. */
  setSourceServers(
    mcpServers: SourceServers['mcpServers'],
    apiServers: SourceServers['apiServers'],
    intendedSlugs?: string[],
  ): void {
    this.servers.replace({ mcpServers, apiServers });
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

  /** Makes the next message introduce the source to the model again. */
  markSourceUnseen(slug: string): void {
    this.sourceManager.markSourceUnseen(slug);
  }

  isMiniAgent(): boolean {
    return this.config.systemPromptPreset === 'mini';
  }

  async generateTitle(message: string): Promise<string | null> {
    return validateTitle(await this.runMiniCompletion(buildTitlePrompt(message)));
  }

  /** Throws the provider's error, so that the user, who has asked for a new title, sees why there is none. */
  async regenerateTitle(recentUserMessages: string[], lastAssistantResponse: string): Promise<string | null> {
    const prompt = buildRegenerateTitlePrompt(recentUserMessages, lastAssistantResponse);
    return validateTitle((await this.queryLlm({ prompt })).text);
  }

  /** Returns a function that summarizes long tool results of sources, using the session's own connection. */
  getSummarizeCallback(): (prompt: string) => Promise<string | null> {
    return (prompt) => this.runMiniCompletion(prompt);
  }

  /**
   * Returns a replacement for a tool result that is too long for the model, or null if the result can be used as it is.
   */
  handleLargeToolResult(text: string, sessionPath: string, context: ToolContext): Promise<string | null> {
    return handleLargeResponse({ text, sessionPath, context, summarize: this.getSummarizeCallback() });
  }

  /** Passes on the user's answer. Ignored if the question is already settled. */
  respondToPermission(requestId: string, isAllowed: boolean, isAlways = false): void {
    this.toolJudge.answer(requestId, isAllowed, isAlways);
  }

  get hasOpenQuestions(): boolean {
    return this.toolJudge.hasOpenQuestions;
  }

  /** Sends the open questions again, for a window that was opened later. Other windows recognise them by their ids. */
  repeatQuestions(): void {
    this.toolJudge.repeatQuestions();
  }

  destroy(): void {
    this.toolJudge.refuseQuestions();
    this.stopConfigWatcher();
    this.#endMode();
  }

  dispose(): void {
    this.destroy();
  }

  /**
   * The folder in which the runtime works: the chosen folder, or the session's own if none was chosen or it no longer
   * exists.
   */
  get workingFolder(): string {
    const chosen = expandPath(this.config.session?.workingDirectory);
    return chosen && isFolder(chosen) ? chosen : this.sessionDir;
  }

  /** Returns the paragraphs that come before the user's next message. */
  protected buildMessageContext(): string[] {
    return this.promptBuilder.buildContextParts(this.sourceManager.formatSourceState(), this.workingFolder);
  }

  /** Reports each missing folder only once. */
  #warnOfMissingFolder(): void {
    const chosen = expandPath(this.config.session?.workingDirectory);
    const missing = chosen && chosen !== this.workingFolder ? chosen : undefined;
    if (missing && missing !== this.#missingFolder) this.onFolderMissing?.(missing);
    this.#missingFolder = missing;
  }

  /** Returns what a source's server declares about its tool, for example that it only reads. */
  async readToolHints(_server: string, _tool: string): Promise<ToolHints> {
    return {};
  }

  /** Called when a session tool that runs outside this process has succeeded. */
  protected async handleSessionMcpToolCompletion(toolName: string, args: unknown): Promise<void> {
    await this.config.replaySessionTool?.(toolName, args, this.sessionToolCallbacks);
  }

  protected answerLlmCall(input: unknown, signal: AbortSignal): Promise<LlmCallResult> {
    return callLlmForSession(input, this.config, (query) => this.queryLlm(query), signal, this.workingFolder);
  }

  protected get sessionToolCallbacks(): SessionScopedToolCallbacks {
    return {
      onPlanSubmitted: (path) => this.onPlanSubmitted?.(path),
      onAuthRequest: (request) => this.onAuthRequest?.(request),
      callLlm: (input, signal) => this.answerLlmCall(input, signal),
    };
  }

  /**
   * Prepares a new conversation after the runtime has lost the old one. It starts with the session's latest messages.
   * Leaves out those at the end that `outgoing` already contains, because the runtime had not received them.
   */
  protected recoverConversation(outgoing: string): void {
    const messages = this.config.getRecoveryMessages?.() ?? [];
    const end = messages.findLastIndex(({ type, content }) => type !== 'user' || !outgoing.includes(content)) + 1;
    this.clearHistory();
    this.conversation.dropId();
    this.conversation.recoveryContext = buildRecoveryContext(messages.slice(0, end));
  }
}
