import type { AgentEvent, AgentProvider, McpServerConfig, ModelDefinition, TypedError } from '@zorva-agent/core';
import type { LlmQuery } from '../backend/types.ts';
import type { ToolCall, ToolHints } from '../gate/tool-call.ts';

/** What tells one kind of runtime from the other. `Access` is where it finds its model, and as whom. */
export interface RuntimeKind<Access> {
  /** As the system prompt and the user know it. */
  name: string;
  provider: AgentProvider;
  defaultModel: string;
  /** Its own folder inside a session's. */
  homeName: string;
  /** Read anew for every message. Fails when nobody is signed in: the runtime would look for another account. */
  findAccess(connectionSlug: string): Promise<Access>;
  /** Starts nothing yet. */
  create(access: Access, place: RuntimePlace): Runtime;
  resolveModel?(model: string): string;
  explain(failure: unknown): TypedError;
}

export interface RuntimePlace {
  /** Where it keeps its conversations. */
  home: string;
  cwd: string;
  env: Record<string, string>;
}

/** One process. It is started once, and has at most one conversation. */
export interface Runtime {
  /** Without a conversation it can only answer and list. */
  start(conversation?: Conversation): Promise<void>;
  isAlive(): Promise<boolean>;
  /** Goes on with the conversation of that id, or begins one. Returns its id. */
  open(id: string | null): Promise<string>;
  /** Resolves at the turn's end, and fails when the turn has. */
  send(message: RuntimeMessage, tell: Tell): Promise<void>;
  compact(tell: Tell): Promise<void>;
  /** What the conversation's server says of its tool. */
  readToolHints(server: string, tool: string): Promise<ToolHints>;
  /** Has the turn end. Resolves when the conversation, as far as it came, is stored. */
  interrupt(): Promise<void>;
  /** One answer of a model that has no tools, in place of a conversation. */
  answer(query: Required<Pick<LlmQuery, 'prompt' | 'model' | 'systemPrompt'>>): Promise<string>;
  listModels(): Promise<ListedModel[]>;
  /** Ends it at once, at any stage: what waits for it fails. Resolves when it is gone. */
  kill(): Promise<void>;
}

export type Tell = (event: AgentEvent) => void;

export interface Conversation {
  model: string;
  systemPrompt: string;
  servers: Record<string, McpServerConfig>;
  /** Never fails. `cwd` is where the call runs, when that is not the runtime's folder. */
  judge(call: ToolCall, cwd?: string): Promise<Verdict>;
  /** What the model gets in place of a long result; null when it can have the result. */
  shorten(call: ToolCall, result: string): Promise<string | null>;
  /** The server has started, and did not answer in time. */
  onSilentServer(name: string): void;
  /** Lets a program of the runtime ask this process. It posts JSON to `url`, with `token` as a bearer's. */
  serve(path: string, answer: (body: unknown) => Promise<unknown>): { url: string; token: string };
}

export type Verdict =
  /** `updatedInput` is what was judged, when that is not the model's input. */
  { kind: 'allow'; wasAsked: boolean; updatedInput?: ToolCall['input'] } | { kind: 'refuse'; reason: string };

export interface RuntimeMessage {
  /** `withImages` also says in words where the images are. */
  toText(options: { withImages: boolean }): string;
  imagePaths: string[];
  effort: 'low' | 'medium' | 'high';
}

export interface ListedModel extends ModelDefinition {
  isDefault?: boolean;
}
