import type { HookCallbackMatcher, HookEvent, McpSdkServerConfigWithInstance } from '@anthropic-ai/claude-agent-sdk';
import type {
  AgentEvent,
  AgentProvider,
  AuthRequest,
  FileAttachment,
  LlmAuthType,
  LlmProviderType,
  SessionPersistentFields,
  StoredAttachment,
  ThinkingLevel,
} from '@zorva-agent/core';
import type { RecoveryMessage } from '../../prompts/index.ts';
import type { PromptBuilderConfig } from '../core/prompt-builder.ts';

/** How a runtime signs in. A connection without sign-in, or with the environment's, has none of these. */
export type BackendAuthType = Exclude<LlmAuthType, 'none' | 'environment'>;

/** What an agent is made with. It keeps a copy of the session's record. */
export interface BackendConfig extends PromptBuilderConfig {
  provider: AgentProvider;
  providerType?: LlmProviderType;
  authType?: BackendAuthType;
  /** The connection whose credentials the agent uses. */
  connectionSlug?: string;
  session?: SessionPersistentFields;
  /** For one short task, without a conversation: it watches no files. */
  isHeadless?: boolean;
  /** Absent means the runtime's default. */
  model?: string;
  /** For titles, summaries and other short work. */
  miniModel?: string;
  thinkingLevel?: ThinkingLevel;
  /** For the agent's own child processes only. */
  envOverrides?: Record<string, string>;
  /** The runtime has begun a conversation. Store its id at once: without it, a crash loses the conversation. */
  onSdkSessionIdUpdate?: (id: string) => void;
  /** The runtime no longer knows the conversation. */
  onSdkSessionIdCleared?: () => void;
  /** The session's latest messages, oldest first. A new conversation begins with them when the old one is lost. */
  getRecoveryMessages?: () => RecoveryMessage[];
  /** The application's own tools, for a runtime that takes tools from this process. Called at each of its starts. */
  createSessionTools?: (callbacks: SessionScopedToolCallbacks) => Promise<ToolServer>;
  /** Those that run in every mode without a question. */
  harmlessSessionTools?: readonly string[];
  /** Other runtimes run those tools in a separate program. A call that needs the user is run here once more. */
  replaySessionTool?: (name: string, input: unknown, callbacks: SessionScopedToolCallbacks) => Promise<void>;
  /** The tools of that program. Without this list it builds its own, and the first message waits for that. */
  listSessionTools?: () => object[];
  /** An MCP server with guides to the services that a source can be for. */
  docsServerUrl?: string;
  /** The user's commands for events of the runtime. */
  hookSystem?: { buildSdkHooks(): RuntimeHooks };
}

/** What the session tools ask of the session's agent. */
export interface SessionScopedToolCallbacks {
  onPlanSubmitted: (planPath: string) => void;
  onAuthRequest: (request: AuthRequest) => void;
  callLlm: (input: unknown, signal: AbortSignal) => Promise<LlmCallResult>;
}

/** Tools that run in this process. */
export type ToolServer = McpSdkServerConfigWithInstance;

export type RuntimeHooks = Partial<Record<HookEvent, HookCallbackMatcher[]>>;

/** An attachment of a message that is sent, with its copy in the session's folder. */
export type SentAttachment = FileAttachment & Partial<Pick<StoredAttachment, 'storedPath' | 'markdownPath'>>;

export interface UserMessage {
  message: string;
  attachments: SentAttachment[];
}

export interface ChatOptions {
  /** For this turn only. */
  thinkingOverride?: ThinkingLevel;
}

/** One turn, as a runtime gets it. The message begins with earlier messages that the model has not heard. */
export interface TurnRequest extends UserMessage {
  /** As the user has sent it. */
  originalMessage: string;
  /** For the runtime itself, which obeys it only when nothing else comes with it. */
  isCommand: boolean;
  thinkingLevel: ThinkingLevel;
}

/** Ends with "complete", unless the turn was interrupted. Failures come as events: it does not throw. */
export type AgentEventStream = AsyncGenerator<AgentEvent, void>;

export interface LlmQuery {
  prompt: string;
  model?: string;
  systemPrompt?: string;
  maxTokens?: number;
  temperature?: number;
  signal?: AbortSignal;
}

export type LlmCallResult = { text: string; model: string } | { error: string };
