import type {
  AbortReason,
  AuthRequest,
  BasePermissionRequest,
  LoadedSource,
  McpServerConfig,
  PermissionMode,
  ThinkingLevel,
  Workspace,
} from '@zorva-agent/core';
import { loadConfigDefaults } from '../defaults/index.ts';
import { handleLargeResponse, type ToolContext } from '../mcp/index.ts';
import { buildRecoveryContext, buildRegenerateTitlePrompt, buildTitlePrompt, validateTitle } from '../prompts/index.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../sessions/index.ts';
import { noteSilentServer, type SourceServers } from '../source-servers/index.ts';
import { expandPath, isFolder, toServerName } from '../utils/index.ts';
import { isLocalMcpEnabled } from '../workspaces/index.ts';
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

/** What a session needs of its agent, whichever runtime it runs on. */
export type AgentBackend = BaseAgent;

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
  /** The model wants a source that the session has not enabled. Returns whether its tools are there now. */
  onSourceActivationRequest?: (slug: string) => Promise<boolean>;
  onUsageUpdate?: (update: UsageUpdate) => void;
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  /** The chosen folder was renamed, moved or deleted. The session goes on in its own. */
  onFolderMissing?: (folder: string) => void;
  /** The source's server does not answer, and is left out for some minutes. */
  onSourceSilent?: (name: string) => void;
  /** Somebody has broken one of the files that the agent works with, such as the agent itself by a command. */
  onConfigValidationError?: (file: string, errors: string[]) => void;

  protected readonly config: BackendConfig;
  /** The application's, not the runtime's. */
  protected readonly agentSessionId: string;
  protected readonly sessionDir: string;
  protected readonly conversation: ConversationMemory;
  protected readonly permissionManager: PermissionManager;
  protected readonly toolJudge: ToolJudge;
  protected readonly sourceManager = new SourceManager();
  protected readonly promptBuilder: PromptBuilder;
  protected readonly usageTracker = new UsageTracker({ onUsageUpdate: (update) => this.onUsageUpdate?.(update) });
  /** By slug. */
  protected apiServers: SourceServers['apiServers'] = {};
  #mcpServers: SourceServers['mcpServers'] = {};
  #model: string;
  #thinkingLevel: ThinkingLevel;
  /** The next turn thinks as hard as it can. */
  #ultrathink = false;
  #isProcessing = false;
  #missingFolder: string | undefined;
  readonly #endMode: () => void;
  #configWatcher: ConfigWatcherManager | undefined;

  constructor(config: BackendConfig, defaultModel: string) {
    const connectionSlug = config.connectionSlug ?? config.session?.llmConnection;
    // The session's record changes here, and its maker's must not.
    this.config = { ...config, connectionSlug, session: config.session && { ...config.session } };
    const { workspace, session } = this.config;
    this.agentSessionId = session?.id ?? `agent-${Date.now()}`;
    this.sessionDir = getSessionPath(workspace.rootPath, this.agentSessionId);
    this.conversation = new ConversationMemory(this.config);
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

  /** Runs one turn. There is one at a time. */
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
    this.#warnOfMissingFolder();
    const said = { message, attachments };
    const isCommand = attachments.length === 0 && isRuntimeCommand(message);
    const turn = this.runTurn({
      ...(isCommand ? said : this.conversation.withUnheard(said)),
      originalMessage: message,
      isCommand,
      thinkingLevel: thinkingOverride ?? (this.#ultrathink ? 'max' : this.#thinkingLevel),
    });
    this.#isProcessing = true;
    try {
      for await (const event of turn) yield this.usageTracker.count(event);
    } finally {
      // The reader may have left in the middle of the turn. Nobody answers its questions then.
      this.toolJudge.refuseQuestions();
      this.#ultrathink = false;
      this.#isProcessing = false;
    }
  }

  isProcessing(): boolean {
    return this.#isProcessing;
  }

  protected abstract runTurn(request: TurnRequest): AgentEventStream;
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

  /** The next turn begins a new conversation. */
  clearHistory(): void {
    this.conversation.clear();
    this.sourceManager.resetSeenSources();
    this.usageTracker.reset();
    this.promptBuilder.clearPinnedPreferences();
  }

  updateWorkingDirectory(folder: string): void {
    if (this.config.session) this.config.session.workingDirectory = folder;
  }

  /** `intendedSlugs` are the sources that the user has enabled, also those whose server could not be built. */
  setSourceServers(
    mcpServers: SourceServers['mcpServers'],
    apiServers: SourceServers['apiServers'],
    intendedSlugs?: string[],
  ): void {
    this.#mcpServers = mcpServers;
    this.apiServers = apiServers;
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

  /** Fails with the provider's reason, because the user has asked for the title and waits. */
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
    this.toolJudge.answer(requestId, isAllowed, isAlways);
  }

  /** The turn goes on when the user has answered. */
  get hasOpenQuestions(): boolean {
    return this.toolJudge.hasOpenQuestions;
  }

  /** For a window that has come later. The others know the questions by their ids. */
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

  /** Where the runtime works: in the chosen folder, or in the session's own when there is none, or none any more. */
  get workingFolder(): string {
    const chosen = expandPath(this.config.session?.workingDirectory);
    return chosen && isFolder(chosen) ? chosen : this.sessionDir;
  }

  /** What stands in front of the user's next message. */
  protected buildMessageContext(): string[] {
    return this.promptBuilder.buildContextParts(this.sourceManager.formatSourceState(), this.workingFolder);
  }

  /** Once for each folder. */
  #warnOfMissingFolder(): void {
    const chosen = expandPath(this.config.session?.workingDirectory);
    const missing = chosen && chosen !== this.workingFolder ? chosen : undefined;
    if (missing && missing !== this.#missingFolder) this.onFolderMissing?.(missing);
    this.#missingFolder = missing;
  }

  /** The documentation's server, and those of the sources that may run, by the names that their tools bear. */
  protected listMcpServers(): Record<string, McpServerConfig> {
    const { workspace, docsServerUrl: url } = this.config;
    const isLocalAllowed = isLocalMcpEnabled(workspace.rootPath);
    const sources = Object.entries(this.#mcpServers).filter(([, { type }]) => isLocalAllowed || type !== 'stdio');
    return {
      ...Object.fromEntries(sources.map(([slug, server]) => [toServerName(slug), server])),
      ...(url && { 'zorva-agents-docs': { type: 'http', url } }),
    };
  }

  /** It has started and not answered: the next turns are without it. */
  protected leaveOutServer(name: string): void {
    const [slug, server] = Object.entries(this.#mcpServers).find(([slug]) => toServerName(slug) === name) ?? [];
    if (!slug || !server) return;
    noteSilentServer(server);
    this.onSourceSilent?.(this.getAllSources().find(({ config }) => config.slug === slug)?.config.name ?? slug);
  }

  /** What a source's server says of its tool. */
  async readToolHints(_server: string, _tool: string): Promise<ToolHints> {
    return {};
  }

  /** A session tool that runs outside this process has succeeded. */
  protected async handleSessionMcpToolCompletion(toolName: string, args: unknown): Promise<void> {
    await this.config.replaySessionTool?.(toolName, args, this.sessionToolCallbacks);
  }

  /** What "call_llm" answers to this input. */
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

  /** The runtime has lost the conversation. A new one is told what was said last. */
  protected recoverConversation(): void {
    this.clearHistory();
    this.conversation.dropId();
    this.conversation.recoveryContext = buildRecoveryContext(this.config.getRecoveryMessages?.());
  }
}
