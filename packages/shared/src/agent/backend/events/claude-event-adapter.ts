import type {
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKResultMessage,
  SDKUserMessage,
} from '@anthropic-ai/claude-agent-sdk';
import type { AgentEvent, TurnUsage, TypedError } from '@zorva-agent/core';
import { isRecord, readNumberedLines } from '@zorva-agent/core/utils';
import type { SDKErrorReport } from '../../errors/index.ts';
import { textIn } from '../../interceptor/fields.ts';
import { toolMetadataStore } from '../../interceptor/index.ts';
import { BaseEventAdapter, type ToolResult } from './base-event-adapter.ts';
import { ClaudeAnswer } from './claude-answer.ts';
import { textOfBlocks } from './content-blocks.ts';

export interface ClaudeEventAdapterOptions {
  /** The session's folder, where the labels of its tool calls are. */
  sessionDir: string;
  /** What the user reads of a failure. */
  mapSDKError: (report: Omit<SDKErrorReport, 'apiError'>) => TypedError;
}

/** A sub-agent or a shell. */
interface Task {
  toolUseId: string;
  isInBackground: boolean;
}

/**
 * Turns the messages of one query into events: each query has a new adapter. A failure that the messages tell becomes a
 * "typed_error" and "complete". The SDK may throw it once more after that.
 */
export class ClaudeEventAdapter extends BaseEventAdapter {
  readonly #options: ClaudeEventAdapterOptions;
  readonly #answer = new ClaudeAnswer();
  /** Those that run, by the runtime's id. */
  readonly #tasks = new Map<string, Task>();
  #context: Omit<TurnUsage, 'outputTokens'> | undefined;
  /** Of the calls that have ended. An assistant's message tells only the first of its tokens. */
  #outputTokens = 0;
  /** The latest that a message has told. The runtime may have got over it: only the result says whether. */
  #failure: Omit<SDKErrorReport, 'apiError'> | undefined;

  constructor(options: ClaudeEventAdapterOptions) {
    super('claude-adapter');
    this.#options = options;
  }

  adapt(message: SDKMessage): AgentEvent[] {
    switch (message.type) {
      case 'stream_event':
        return this.#adaptStreamEvent(message);
      case 'assistant':
        return this.#adaptAssistant(message);
      case 'user':
        return this.#adaptUser(message);
      case 'system':
        return this.#adaptSystem(message);
      case 'result':
        return this.#adaptResult(message);
      case 'tool_progress':
        return this.#reportProgress(message.parent_tool_use_id ?? message.tool_use_id, message.elapsed_time_seconds);
      case 'auth_status':
        if (!message.error) return [];
        return [{ type: 'error', message: `Auth error: ${message.error}. Try running /auth to re-authenticate.` }];
      default:
        return [];
    }
  }

  /** What the model had said when the query was broken off. */
  flushPending(): AgentEvent[] {
    return this.#answer.end(false);
  }

  /** What the model has used so far. The result tells more. */
  getUsage(): TurnUsage | undefined {
    return this.#context && { ...this.#context, outputTokens: this.#outputTokens };
  }

  #adaptStreamEvent({ event, parent_tool_use_id: parent }: SDKPartialAssistantMessage): AgentEvent[] {
    if (parent) return [];
    switch (event.type) {
      case 'message_start':
        this.currentTurnId = event.message.id;
        this.#answer.startMessage(event.message.id);
        return [];
      case 'content_block_start':
        return event.content_block.type === 'tool_use' ? this.#startTool(event.content_block, parent) : [];
      case 'content_block_delta':
        return event.delta.type === 'text_delta' ? [this.#answer.addPiece(event.delta.text)] : [];
      case 'message_delta':
        this.#outputTokens += event.usage?.output_tokens ?? 0; // Not every gateway tells.
        return this.#answer.end(event.delta.stop_reason === 'tool_use');
      default:
        return [];
    }
  }

  /** The runtime sends one of these messages for each block of an answer. */
  #adaptAssistant({ message, error: code, parent_tool_use_id: parent }: SDKAssistantMessage): AgentEvent[] {
    const { content, usage } = message;
    if (parent) {
      // What a sub-agent says comes as the result of its call.
      return content.flatMap((block) => (block.type === 'tool_use' ? this.#startTool(block, parent) : []));
    }
    if (code) {
      this.#failure = { code, text: content.map((block) => (block.type === 'text' ? block.text : '')).join('') };
      return [];
    }
    const cacheReadTokens = usage.cache_read_input_tokens ?? 0;
    const cacheCreationTokens = usage.cache_creation_input_tokens ?? 0;
    const inputTokens = usage.input_tokens + cacheReadTokens + cacheCreationTokens;
    const events = this.#updateContext({ inputTokens, cacheReadTokens, cacheCreationTokens });
    for (const block of content) {
      if (block.type === 'tool_use') events.push(...this.#startTool(block, parent));
      if (block.type === 'text') this.#answer.finishBlock(message.id, block.text);
    }
    return events;
  }

  /** Not for each message anew, and not for what the runtime says by itself, which costs nothing. */
  #updateContext(context: Omit<TurnUsage, 'outputTokens'>): AgentEvent[] {
    const { inputTokens } = context;
    if (inputTokens === 0 || inputTokens === this.#context?.inputTokens) return [];
    this.#context = context;
    return [{ type: 'usage_update', usage: context }];
  }

  /** A call comes when the model begins to write it, and again with its input. */
  #startTool(block: { id: string; name: string; input: unknown }, parent: string | null): AgentEvent[] {
    const toolUseId = block.id;
    // The runtime takes both names for its sub-agent tool; everything after this knows one.
    const toolName = block.name === 'Agent' ? 'Task' : block.name;
    const input = isRecord(block.input) ? block.input : {};
    if (this.toolCalls.has(toolUseId) && Object.keys(input).length === 0) return [];
    const { displayName, intent = toolName === 'Bash' ? textIn(input.description) : undefined } =
      toolMetadataStore.get(toolUseId, this.#options.sessionDir) ?? {};
    const parentToolUseId = parent ?? undefined;
    return [
      ...(parent ? [] : this.#answer.end(true)),
      this.createToolStart({ toolUseId, toolName, input, intent, displayName, parentToolUseId }),
    ];
  }

  #adaptUser({ message, parent_tool_use_id: parent }: SDKUserMessage): AgentEvent[] {
    if (typeof message.content === 'string') return [];
    return message.content.flatMap((block) => {
      if (block.type !== 'tool_result') return [];
      const { tool_use_id: toolUseId, content = '', is_error: isError = false } = block;
      const text = typeof content === 'string' ? content : textOfBlocks(content);
      const isRead = this.toolCalls.get(toolUseId)?.toolName === 'Read';
      const result = isRead ? describeFile(text) : { result: text };
      return [
        this.createToolResult({ toolUseId, ...result, isError, parentToolUseId: parent ?? undefined }),
        ...this.#leaveInBackground(toolUseId, text),
      ];
    });
  }

  #adaptSystem(message: Extract<SDKMessage, { type: 'system' }>): AgentEvent[] {
    switch (message.subtype) {
      case 'status':
        return message.status === 'compacting' ? [{ type: 'status', message: 'Compacting conversation...' }] : [];
      case 'compact_boundary':
        return [
          ...this.#updateContext({ inputTokens: message.compact_metadata.post_tokens ?? 0 }),
          { type: 'info', message: 'Compacted Conversation' },
        ];
      case 'task_started':
        if (message.tool_use_id) {
          this.#tasks.set(message.task_id, { toolUseId: message.tool_use_id, isInBackground: false });
        }
        return [];
      case 'task_progress':
        return message.tool_use_id
          ? this.#reportProgress(message.tool_use_id, Math.round(message.usage.duration_ms / 1000))
          : [];
      case 'task_updated':
        return this.#endTask(message.task_id, message.patch.status);
      case 'task_notification':
        return this.#endTask(message.task_id, message.status);
      default:
        return [];
    }
  }

  #reportProgress(toolUseId: string, elapsedSeconds: number): AgentEvent[] {
    return [{ type: 'task_progress', toolUseId, elapsedSeconds, turnId: this.currentTurnId }];
  }

  /** A task that still runs when its call has been answered goes on in the background. */
  #leaveInBackground(toolUseId: string, answer: string): AgentEvent[] {
    const [taskId, task] = [...this.#tasks].find(([, candidate]) => candidate.toolUseId === toolUseId) ?? [];
    if (!taskId || !task) return [];
    task.isInBackground = true;
    const { toolName, input, intent } = this.toolCalls.get(toolUseId) ?? {};
    // The runtime names the file after the task.
    const file = /(?:written to|output_file): (\/.+?\.output)\b/.exec(answer)?.[1];
    const outputFile = file?.endsWith(`/${taskId}.output`) ? file : undefined;
    const common = { toolUseId, intent, outputFile, turnId: this.currentTurnId };
    return toolName === 'Bash'
      ? [{ type: 'shell_backgrounded', shellId: taskId, command: textIn(input?.command), ...common }]
      : [{ type: 'task_backgrounded', taskId, ...common }];
  }

  #endTask(taskId: string, status = 'running'): AgentEvent[] {
    const task = this.#tasks.get(taskId);
    if (!task || status === 'running' || status === 'pending') return [];
    this.#tasks.delete(taskId);
    if (!task.isInBackground) return [];
    // A sub-agent that was cut off has no answer. Its call is broken off with the turn, as all others are.
    const isCutOff = status === 'killed' || status === 'stopped';
    if (isCutOff && this.toolCalls.get(task.toolUseId)?.toolName !== 'Bash') return [];
    return [
      { type: 'task_ended', toolUseId: task.toolUseId, isError: status === 'failed', turnId: this.currentTurnId },
    ];
  }

  #adaptResult(message: SDKResultMessage): AgentEvent[] {
    const failure = getResultError(message);
    // Some failures come as an answer, too.
    const texts = this.#answer.end(false).filter(({ text }) => text !== failure);
    const errors = failure === null ? [] : [this.#explain(failure)];
    const [model] = Object.values(message.modelUsage);
    const usage = this.#context && {
      ...this.#context,
      outputTokens: message.usage.output_tokens,
      costUsd: message.total_cost_usd,
      contextWindow: model?.contextWindow,
    };
    return [...texts, ...errors, { type: 'complete', usage }];
  }

  #explain(text: string): AgentEvent {
    const report = this.#failure?.text === text ? this.#failure : { text };
    return { type: 'typed_error', error: this.#options.mapSDKError(report) };
  }
}

/** The failure that has ended a query, in the runtime's words. Null for all other messages. */
export function getResultError(message: SDKMessage): string | null {
  if (message.type !== 'result') return null;
  // An interrupt is no failure.
  if (message.terminal_reason?.startsWith('aborted')) return null;
  if (message.subtype === 'success') return message.is_error ? message.result : null;
  return message.errors.join(', ') || 'Query failed';
}

/** What "Read" returns: numbered lines, a picture, or the text of another kind of file. */
function describeFile(text: string): Pick<ToolResult, 'result' | 'fileResult'> {
  if (text === '[image]') return { result: text, fileResult: { kind: 'picture' } };
  // The runtime adds a reminder to the lines of a file, for the model.
  const result = text.replace(/(?<!\n)\n+<system-reminder>[^]*<\/system-reminder>\s*$/, '');
  const lines = readNumberedLines(result);
  return lines ? { result: lines.content, fileResult: { kind: 'lines', startLine: lines.startLine } } : { result };
}
