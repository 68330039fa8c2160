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
import { BaseEventAdapter, PROVIDER_AWAITED, type ToolResult } from './base-event-adapter.ts';
import { ClaudeAnswer } from './claude-answer.ts';
import { textOfBlocks } from './content-blocks.ts';

interface ClaudeEventAdapterOptions {
  /** The session's folder. The display names of its tool calls are stored there. */
  sessionDir: string;
  /** Converts a failure to the error that the user sees. */
  mapSDKError: (report: Omit<SDKErrorReport, 'apiError'>) => TypedError;
}

/** A sub-agent or a shell command. */
interface Task {
  toolUseId: string;
  isInBackground: boolean;
}

/**
 * Turns the messages of one query into events. Create a new adapter for each query. A failure in the messages becomes a
 * "typed_error" and a "complete" event. The SDK may also throw the same failure afterwards.
 */
export class ClaudeEventAdapter extends BaseEventAdapter {
  readonly #options: ClaudeEventAdapterOptions;
  readonly #answer = new ClaudeAnswer();
  /** The model has begun an answer, and has not ended it yet. */
  isAnswering = false;
  /** The id of the call that the model is writing. */
  #unfinishedCall: string | undefined;
  /** The running tasks, by the runtime's task ids. */
  readonly #tasks = new Map<string, Task>();
  #context: Omit<TurnUsage, 'outputTokens'> | undefined;
  /**
   * The output tokens of all finished model calls. They are added up from the events at the end of each call, because
   * the number in an assistant message is still incomplete.
   */
  #outputTokens = 0;
  /**
   * The latest failure that an assistant message has reported. The user sees it only if the whole query ends with it,
   * because the runtime can recover from a failure.
   */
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

  /**
   * Returns the model's text so far. Called when the query ends without a result. The runtime keeps an unfinished text
   * only if it was stopped, and not if it has died.
   */
  flushPending({ wasStopped }: { wasStopped: boolean }): AgentEvent[] {
    return wasStopped || !this.#answer.isUnfinished ? this.#answer.end(false) : [];
  }

  /**
   * Returns the usage so far. Called when the query ends without a result message, which would contain the whole usage.
   */
  getUsage(): TurnUsage | undefined {
    return this.#context && { ...this.#context, outputTokens: this.#outputTokens };
  }

  #adaptStreamEvent({ event, parent_tool_use_id: parent }: SDKPartialAssistantMessage): AgentEvent[] {
    if (parent) return [];
    switch (event.type) {
      case 'message_start':
        this.isAnswering = true;
        this.currentTurnId = event.message.id;
        this.#answer.startMessage(event.message.id);
        return this.#endUnfinishedCall();
      case 'content_block_start':
        if (event.content_block.type !== 'tool_use') return [];
        this.#unfinishedCall = event.content_block.id;
        return this.#startTool(event.content_block, parent);
      case 'content_block_delta':
        return event.delta.type === 'text_delta' ? [this.#answer.addPiece(event.delta.text)] : [];
      case 'message_delta':
        this.isAnswering = false;
        this.#outputTokens += event.usage?.output_tokens ?? 0; // some gateways send no usage
        return this.#answer.end(event.delta.stop_reason === 'tool_use');
      default:
        return [];
    }
  }

  /** Handles one text block or tool call, because the runtime sends each block of an answer as a separate message. */
  #adaptAssistant({ message, error: code, parent_tool_use_id: parent }: SDKAssistantMessage): AgentEvent[] {
    const { content, usage } = message;
    if (parent) {
      // Ignores the text of a sub-agent here, because it arrives again as the result of the sub-agent's call.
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
    if (content.some((block) => block.type === 'tool_use' && block.id === this.#unfinishedCall))
      this.#unfinishedCall = undefined;
    // The runtime has repeated a request whose answer broke off, this time without streaming.
    if (message.id !== this.currentTurnId) {
      this.isAnswering = false;
      events.push(...this.#endUnfinishedCall());
    }
    for (const block of content) {
      if (block.type === 'tool_use') events.push(...this.#startTool(block, parent));
      if (block.type === 'text') this.#answer.finishBlock(message.id, block.text);
    }
    return events;
  }

  /**
   * Reports the context size when it changes. Ignores messages that the runtime writes itself, because they use no
   * tokens.
   */
  #updateContext(context: Omit<TurnUsage, 'outputTokens'>): AgentEvent[] {
    const { inputTokens } = context;
    if (inputTokens === 0 || inputTokens === this.#context?.inputTokens) return [];
    this.#context = context;
    return [{ type: 'usage_update', usage: context }];
  }

  /** Ends the row of a call that the model was writing when its answer broke off, because the model repeats the call. */
  #endUnfinishedCall(): AgentEvent[] {
    const toolUseId = this.#unfinishedCall;
    this.#unfinishedCall = undefined;
    return toolUseId ? [this.createToolResult({ toolUseId, result: 'Interrupted', isError: true })] : [];
  }

  /** Reports a tool call twice: when the model begins to write it, and again when its input is complete. */
  #startTool(block: { id: string; name: string; input: unknown }, parent: string | null): AgentEvent[] {
    const toolUseId = block.id;
    // The runtime uses both names for its sub-agent tool. The rest of the application uses only "Task".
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
        return message.status === 'compacting'
          ? [{ type: 'status', message: 'Compacting conversation...', statusType: 'compacting' }]
          : [];
      case 'api_retry':
        this.#answer.dropUnfinished();
        return [PROVIDER_AWAITED];
      case 'compact_boundary':
        return [
          ...this.#updateContext({ inputTokens: message.compact_metadata.post_tokens ?? 0 }),
          { type: 'info', message: 'Compacted Conversation', statusType: 'compaction_complete' },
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

  /** Reports that a task continues in the background, if it still runs when its call has returned. */
  #leaveInBackground(toolUseId: string, answer: string): AgentEvent[] {
    const [taskId, task] = [...this.#tasks].find(([, candidate]) => candidate.toolUseId === toolUseId) ?? [];
    if (!taskId || !task) return [];
    task.isInBackground = true;
    const { toolName, input, intent } = this.toolCalls.get(toolUseId) ?? {};
    // The answer can contain other paths too. Only a file that is named after the task contains the task's output.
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
    // Reports nothing for a sub-agent that was stopped, because it has no answer. Its call ends with the turn, like all
    // other unfinished calls.
    const isCutOff = status === 'killed' || status === 'stopped';
    if (isCutOff && this.toolCalls.get(task.toolUseId)?.toolName !== 'Bash') return [];
    return [
      { type: 'task_ended', toolUseId: task.toolUseId, isError: status === 'failed', turnId: this.currentTurnId },
    ];
  }

  #adaptResult(message: SDKResultMessage): AgentEvent[] {
    this.isAnswering = false;
    const failure = getResultError(message);
    // The runtime has dropped a text that broke off with the failure, so it is not reported as complete. Also leaves out a
    // text that only repeats the failure, because the runtime may send the failure as the model's answer.
    const isDropped = failure !== null && this.#answer.isUnfinished;
    if (isDropped) this.#answer.dropUnfinished();
    const texts = isDropped ? [] : this.#answer.end(false).filter(({ text }) => text !== failure);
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

/** Returns the failure that ended a query, in the runtime's words, and null for every other message. */
export function getResultError(message: SDKMessage): string | null {
  if (message.type !== 'result') return null;
  // An interrupted query has not failed.
  if (message.terminal_reason?.startsWith('aborted')) return null;
  if (message.subtype === 'success') return message.is_error ? message.result : null;
  return message.errors.join(', ') || 'Query failed';
}

/** Describes the result of "Read": numbered lines, a picture, or the text of another kind of file. */
function describeFile(text: string): Pick<ToolResult, 'result' | 'fileResult'> {
  if (text === '[image]') return { result: text, fileResult: { kind: 'picture' } };
  // Removes the reminder for the model that the runtime adds to a file's lines.
  const hasReminder = text.trimEnd().endsWith('</system-reminder>');
  const result = hasReminder ? text.replace(/(?<!\n)\n+<system-reminder>[^]*/, '') : text;
  const lines = readNumberedLines(result);
  return lines ? { result: lines.content, fileResult: { kind: 'lines', startLine: lines.startLine } } : { result };
}
