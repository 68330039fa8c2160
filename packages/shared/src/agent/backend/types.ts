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

/**
 * How a runtime signs in. There is no value for a connection without a sign-in or with credentials from the
 * environment.
 */
export type BackendAuthType = Exclude<LlmAuthType, 'none' | 'environment'>;

/** The options of a new agent. The agent keeps its own copy of the session's record. */
export interface BackendConfig extends PromptBuilderConfig {
  provider: AgentProvider;
  providerType?: LlmProviderType;
  authType?: BackendAuthType;
  /** The slug of the connection whose credentials the agent uses. */
  connectionSlug?: string;
  session?: SessionPersistentFields;
  /** Set for an agent that does one short task without a conversation. It does not watch files. */
  isHeadless?: boolean;
  /** Absent means the runtime's default model. */
  model?: string;
  /** The small model for titles, summaries and other short tasks. */
  miniModel?: string;
  thinkingLevel?: ThinkingLevel;
  /** Variables for the environment of the agent's own child processes. */
  envOverrides?: Record<string, string>;
  /**
   * Called when the runtime has started a conversation. The id must be stored at once, because a crash would otherwise
   * lose the conversation.
   */
  onSdkSessionIdUpdate?: (id: string) => void;
  /** Called when the runtime no longer has the conversation. */
  onSdkSessionIdCleared?: () => void;
  /**
   * Returns the session's latest messages, oldest first. They are added to a new conversation when the old one is lost.
   */
  getRecoveryMessages?: () => RecoveryMessage[];
  /**
   * Creates the application's own tools for a runtime that can use tools of this process. Called at each start of the
   * runtime.
   */
  createSessionTools?: (callbacks: SessionScopedToolCallbacks) => Promise<ToolServer>;
  /** The session tools that run in every mode without asking the user. */
  harmlessSessionTools?: readonly string[];
  /**
   * Repeats a call of a session tool in this process, if the call needs the user. Codex and Copilot run the session
   * tools in a separate program, which cannot reach the user.
   */
  replaySessionTool?: (name: string, input: unknown, callbacks: SessionScopedToolCallbacks) => Promise<void>;
  /**
   * Returns the session tools for the separate program of Codex and Copilot. Without this list, the program builds its
   * own, which delays the first message.
   */
  listSessionTools?: () => object[];
  /** An MCP server with guides to the services that sources can connect to. */
  docsServerUrl?: string;
  /** Runs the user's commands for events of the runtime. */
  hookSystem?: { buildSdkHooks(): RuntimeHooks };
}

/** What the session tools need from the session's agent. */
export interface SessionScopedToolCallbacks {
  onPlanSubmitted: (planPath: string) => void;
  onAuthRequest: (request: AuthRequest) => void;
  callLlm: (input: unknown, signal: AbortSignal) => Promise<LlmCallResult>;
}

/** A server whose tools run in this process. */
export type ToolServer = McpSdkServerConfigWithInstance;

/** `definition` describes what the callbacks do, because functions cannot be compared. */
export type RuntimeHooks = Partial<Record<HookEvent, (HookCallbackMatcher & { definition?: object })[]>>;

/** An attachment of a sent message, with the paths of its copy in the session's folder. */
export type SentAttachment = FileAttachment & Partial<Pick<StoredAttachment, 'storedPath' | 'markdownPath'>>;

export interface UserMessage {
  message: string;
  attachments: SentAttachment[];
}

export interface ChatOptions {
  /** Applies to this turn only. */
  thinkingOverride?: ThinkingLevel;
}

/** One turn, as a runtime receives it. `message` starts with earlier messages that the runtime did not receive. */
export interface TurnRequest extends UserMessage {
  /** The message as the user sent it. */
  originalMessage: string;
  /** The message is a command for the runtime itself, which obeys it only when no other text is added. */
  isCommand: boolean;
  thinkingLevel: ThinkingLevel;
}

/**
 * The events of one turn. The last event is "complete", unless the turn was interrupted. A failure is reported as an
 * event, so the stream never throws.
 */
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
