import type { AgentEvent, AgentProvider, McpServerConfig, ModelDefinition, TypedError } from '@zorva-agent/core';
import type { LlmQuery } from '../backend/types.ts';
import type { ToolCall, ToolHints } from '../gate/tool-call.ts';

/**
 * The differences between the runtimes. `Access` contains the address of the model's server and the credential for it.
 */
export interface RuntimeKind<Access> {
  /** The name in the system prompt and in messages to the user. */
  name: string;
  provider: AgentProvider;
  defaultModel: string;
  /** The name of the runtime's folder inside the session's folder. */
  homeName: string;
  /** Matches the names in that folder that the runtime needs to continue a conversation. */
  conversations: RegExp;
  /**
   * Called for every message. Rejects if the user is not signed in, because the runtime would otherwise look for
   * another account.
   */
  findAccess(connectionSlug: string): Promise<Access>;
  /** Creates the runtime without starting its process. */
  create(access: Access, place: RuntimePlace): Runtime;
  resolveModel?(model: string): string;
  explain(failure: unknown): TypedError;
}

export interface RuntimePlace {
  /** The folder in which the runtime stores its conversations. */
  home: string;
  cwd: string;
  env: Record<string, string>;
}

/** One process of the runtime. It is started only once and has at most one conversation. */
export interface Runtime {
  /** Starts the process. Without a conversation, it can only give short answers and list models. */
  start(conversation?: Conversation): Promise<void>;
  /** The names of the tool servers to which the runtime could not connect when it started. */
  readonly unreachedServers: ReadonlySet<string>;
  isAlive(): Promise<boolean>;
  /** Continues the conversation with this id, or starts a new one. Returns the conversation's id. */
  open(id: string | null): Promise<string>;
  /**
   * Resolves when the turn has ended, and rejects when it has failed. Calls `onDelivered` when the conversation contains
   * the message. This can take several seconds, for example while a tool server starts.
   */
  send(message: RuntimeMessage, tell: Tell, onDelivered: () => void): Promise<void>;
  /** Lets the model continue a turn that has failed, without a new message. */
  resume(tell: Tell): Promise<void>;
  compact(tell: Tell): Promise<void>;
  /** Returns what the server declares about its tool, for example that it only reads. */
  readToolHints(server: string, tool: string): Promise<ToolHints>;
  /** Stops the turn. Resolves when the conversation so far is stored. */
  interrupt(): Promise<void>;
  /** Returns one answer of a model without tools. Use it only if `start` was called without a conversation. */
  answer(query: Required<Pick<LlmQuery, 'prompt' | 'model' | 'systemPrompt'>>): Promise<string>;
  listModels(): Promise<ListedModel[]>;
  /**
   * Ends the process at once, also while it starts. Everything that waits for it rejects. Resolves when the process has
   * ended.
   */
  kill(): Promise<void>;
}

export type Tell = (event: AgentEvent) => void;

export interface Conversation {
  model: string;
  systemPrompt: string;
  servers: Record<string, McpServerConfig>;
  /**
   * Decides whether a call may run. Never rejects. `cwd` is the folder in which the call runs. If it is absent, the
   * call runs in the runtime's folder.
   */
  judge(call: ToolCall, cwd?: string): Promise<Verdict>;
  /**
   * Returns a replacement for a tool result that is too long for the model, or null if the result can be used as it is.
   */
  shorten(call: ToolCall, result: string): Promise<string | null>;
  /** Called when a server has started but did not respond in time. */
  onSilentServer(name: string): void;
  /**
   * Lets a program of the runtime send requests to this process. It posts JSON to `url`, with `token` as the bearer
   * token.
   */
  serve(path: string, answer: (body: unknown) => Promise<unknown>): { url: string; token: string };
}

export type Verdict =
  /** `updatedInput` is the input that was judged, if it differs from the model's. */
  { kind: 'allow'; wasAsked: boolean; updatedInput?: ToolCall['input'] } | { kind: 'refuse'; reason: string };

export interface RuntimeMessage {
  /** With `withImages`, the text also contains the paths of the images. */
  toText(options: { withImages: boolean }): string;
  imagePaths: string[];
  effort: 'low' | 'medium' | 'high';
}

export interface ListedModel extends ModelDefinition {
  isDefault?: boolean;
}
