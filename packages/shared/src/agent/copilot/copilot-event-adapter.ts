import { randomUUID } from 'node:crypto';
import type { CopilotSession, SessionEvent } from '@github/copilot-sdk';
import type { AgentEvent } from '@zorva-agent/core';
import * as z from 'zod';
import {
  BaseEventAdapter,
  PROVIDER_AWAITED,
  withExitCode,
  type ToolResult,
} from '../backend/events/base-event-adapter.ts';
import { textOfBlocks } from '../backend/events/content-blocks.ts';
import { parseReadCommand } from '../backend/events/read-command.ts';
import { textOf, type ToolCall } from '../gate/tool-call.ts';
import { readChangedFiles } from '../kept-runtime/patch.ts';
import { FILE_TOOLS, translateCall } from './tool-calls.ts';

type DataOf<Type> = Extract<SessionEvent, { type: Type }>['data'];
export type TodoRow = Awaited<ReturnType<CopilotSession['rpc']['plan']['readSqlTodos']>>['rows'][number];
type Returned = NonNullable<DataOf<'tool.execution_complete'>['result']>;

/** Error codes that only say that the call has failed. They are left out of the result. */
const PLAIN_FAILURES = ['denied', 'failure'];

/** Texts that the runtime adds to refusals and to the output of commands. */
const REFUSAL_PREFIX = /^Denied by preToolUse hook: /;
const IN_BACKGROUND =
  /<command (?:started in (?:detached )?background )?with shellId: (\S+?)(?:>| is still running\b[^>]*>)$|^Agent started in background with agent_id: ([\w-]+)/;
const SHELL_NOTE = /\n?<shellId: \S+ completed with exit code -?\d+>$/;

/**
 * Turns the runtime's messages about one turn into events. A sub-agent appears as its "Task" call, which contains the
 * sub-agent's own calls.
 */
export class CopilotEventAdapter extends BaseEventAdapter {
  readonly #cwd: string;
  /** The calls that have left a task in the background, by the task's id. */
  readonly #background = new Map<string, string>();
  /** The tasks of the sub-agents in the background, by the sub-agents' ids. */
  readonly #agentTasks = new Map<string, unknown>();
  /** The starts of database queries. Each is reported with its result, because some queries are not shown. */
  readonly #queries = new Map<string, AgentEvent>();
  #haveTodosChanged = false;
  /** The output of commands so far, by their call ids. */
  readonly #outputs = new Map<string, string>();
  #isInterrupted = false;

  constructor(cwd: string) {
    super('copilot-event');
    this.#cwd = cwd;
    this.currentTurnId = randomUUID(); // the runtime's own turn ids start at "0" for every message
  }

  /**
   * True if the model will continue by itself when a background task ends. Such a task is a sub-agent, or a command
   * that took longer than its call waits. Commands that were started as "async" do not count, because they can be
   * servers that never end.
   */
  get isModelWaiting(): boolean {
    return [...this.#background.values()].some((toolUseId) => this.toolCalls.get(toolUseId)?.input.mode !== 'async');
  }

  adapt(event: SessionEvent): AgentEvent[] {
    const status = (message: string): AgentEvent[] => [{ type: 'status', message }];
    switch (event.type) {
      case 'assistant.message_delta': {
        const { deltaContent: text, messageId, parentToolCallId } = event.data;
        // Only the text of the main agent is streamed.
        return text && !parentToolCallId ? [{ type: 'text_delta', text, turnId: this.#textId(messageId) }] : [];
      }
      case 'assistant.message': {
        const { content: text, messageId, toolRequests, parentToolCallId: parentToolUseId } = event.data;
        const isIntermediate = Boolean(parentToolUseId || toolRequests?.length);
        const turnId = this.#textId(messageId);
        if (!text) return [];
        return [
          { type: 'text_complete', text, isIntermediate, turnId, parentToolUseId },
          ...(parentToolUseId ? [{ type: 'task_output', toolUseId: parentToolUseId, output: text } as const] : []),
        ];
      }
      case 'tool.execution_start': {
        const { toolCallId, toolName } = event.data;
        if (this.toolCalls.has(toolCallId)) return [];
        const start = this.#start(event.data);
        if (toolName !== 'sql') return [start];
        this.#queries.set(toolCallId, start);
        return [];
      }
      case 'tool.execution_complete': {
        const start = this.#queries.get(event.data.toolCallId) ?? [];
        return [start, this.#finish(event.data), this.#leaveInBackground(event.data)].flat();
      }
      case 'session.todos_changed':
        this.#haveTodosChanged ||= !event.agentId;
        return [];
      case 'abort':
        this.#isInterrupted ||= !event.agentId;
        return [];
      case 'tool.execution_partial_result': {
        const { toolCallId: toolUseId, partialOutput: output } = event.data;
        this.#outputs.set(toolUseId, output);
        return [{ type: 'task_output', toolUseId, output }];
      }
      case 'system.notification': {
        const { kind } = event.data;
        if (kind.type === 'shell_completed') return this.#endTask(kind.shellId, Boolean(kind.exitCode));
        return kind.type === 'shell_detached_completed' ? this.#endTask(kind.shellId) : [];
      }
      case 'subagent.completed':
      case 'subagent.failed': {
        const [id = ''] = [...this.#background].find(([, call]) => call === event.data.toolCallId) ?? [];
        return this.#endTask(id, event.type === 'subagent.failed');
      }
      case 'assistant.usage': {
        // The runtime's `inputTokens` already includes the cached tokens, so they are not added.
        const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, parentToolCallId } = event.data;
        if (!inputTokens || parentToolCallId) return [];
        const usage = { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens: cacheWriteTokens };
        return [{ type: 'usage_update', usage }];
      }
      case 'session.usage_info': {
        const { currentTokens: inputTokens, tokenLimit: contextWindow } = event.data;
        return event.agentId ? [] : [{ type: 'usage_update', usage: { inputTokens, contextWindow } }];
      }
      case 'session.compaction_start':
        return event.agentId ? [] : [{ type: 'status', message: 'Compacting context...', statusType: 'compacting' }];
      case 'session.compaction_complete':
        return event.agentId ? [] : [tellCompaction(event.data)];
      case 'model.call_failure': {
        // The runtime repeats only these requests. Without a status, the provider could not be reached.
        const { statusCode } = event.data;
        return !statusCode || statusCode === 429 || statusCode >= 500 ? [PROVIDER_AWAITED] : [];
      }
      case 'session.truncation':
        return status(`Context truncated: ${event.data.messagesRemovedDuringTruncation} messages removed`);
      case 'session.handoff':
        return status(`Session handoff: ${event.data.summary || 'transferring'}`);
      case 'session.info':
        return event.data.infoType === 'file_created' ? [] : status(event.data.message);
      case 'tool.execution_progress':
        return status(event.data.progressMessage);
      case 'skill.invoked':
        return status(`Skill invoked: ${event.data.name}`);
      case 'subagent.selected':
        return status(`Agent selected: ${event.data.agentDisplayName}`);
      default:
        return [];
    }
  }

  /** Returns true once after the task list has changed, for the event that ends the query. */
  takeTodoChange({ type, data, agentId }: SessionEvent): boolean {
    if (type !== 'tool.execution_complete' || agentId || !this.#queries.has(data.toolCallId)) return false;
    const hasChanged = this.#haveTodosChanged;
    this.#haveTodosChanged = false;
    return hasChanged;
  }

  /** Shows the task list, which the model keeps in a database of the session. */
  showTodos(rows: TodoRow[]): AgentEvent[] {
    return this.createTodoList(
      rows.map(({ title, description, id, status }) => ({
        content: title || description || id || '',
        status: status === 'in_progress' ? status : status === 'done' ? 'completed' : 'pending',
      })),
    );
  }

  /** Includes the turn, because the pages merge texts that share an id. */
  #textId(messageId: string): string {
    return `${this.currentTurnId}__${messageId}`;
  }

  #start(data: DataOf<'tool.execution_start'>): AgentEvent {
    const { name: toolName, input } = this.#translate(data);
    const intent = toolName === 'Bash' ? z.string().safeParse(input.description).data : undefined;
    const call = { toolUseId: data.toolCallId, parentToolUseId: data.parentToolCallId, intent };
    const read = toolName === 'Bash' && parseReadCommand(textOf(input.command));
    if (read) return this.createReadToolStart(read, call);
    // Shows the task instead of the sub-agent's id, which the user does not know.
    const shown = toolName === 'read_agent' ? { description: this.#agentTasks.get(textOf(input.agent_id)) } : input;
    return this.createToolStart({ ...call, toolName, input: shown });
  }

  #translate(data: DataOf<'tool.execution_start'>): ToolCall {
    try {
      return translateCall({ ...data, toolArgs: data.arguments }, this.#cwd);
    } catch {
      return { name: data.toolName, input: {} }; // the gate refuses this call, and the result contains the reason
    }
  }

  #leaveInBackground({ toolCallId: toolUseId, result }: DataOf<'tool.execution_complete'>): AgentEvent[] {
    const { toolName, input, intent } = this.toolCalls.get(toolUseId) ?? {};
    const [, shellId, taskId] = IN_BACKGROUND.exec(result?.content ?? '') ?? [];
    const common = { toolUseId, intent, turnId: this.currentTurnId };
    if (shellId && toolName === 'Bash') {
      this.#background.set(shellId, toolUseId);
      return [{ type: 'shell_backgrounded', shellId, command: textOf(input?.command), ...common }];
    }
    if (!taskId || toolName !== 'Task') return [];
    this.#background.set(taskId, toolUseId);
    this.#agentTasks.set(taskId, input?.description);
    // The call's id is used as the task's id, because the model chooses the task's own id and may repeat it.
    return [{ type: 'task_backgrounded', taskId: toolUseId, ...common }];
  }

  #endTask(id: string, isError = false): AgentEvent[] {
    const toolUseId = this.#background.get(id);
    this.#background.delete(id);
    return toolUseId ? [{ type: 'task_ended', toolUseId, isError, turnId: this.currentTurnId }] : [];
  }

  #finish({ toolCallId, success, result, error, shellExecution }: DataOf<'tool.execution_complete'>): AgentEvent {
    // The runtime reports success for every command that has run, even if the command failed.
    const exitCode = shellExecution?.exitCode;
    const isError = !success || Boolean(exitCode);
    const code = error?.code && !PLAIN_FAILURES.includes(error.code) ? `[${error.code}] ` : '';
    const isGoingOn = IN_BACKGROUND.test(result?.content ?? '');
    const soFar = isGoingOn ? this.#outputs.get(toolCallId) : undefined;
    const text = error ? code + error.message.replace(REFUSAL_PREFIX, '') : soFar || this.#readText(toolCallId, result);
    const silence = exitCode ? `Exit code: ${exitCode}` : isError ? 'Tool execution failed' : 'Success';
    const files = isError ? {} : this.#describeFiles(toolCallId, text, result);
    const shown = withExitCode(text, exitCode) || silence;
    // If one of several calls is interrupted, the runtime reports the results of the others after that, and the model
    // does not get them.
    const isUnseen = this.#isInterrupted || undefined;
    return this.createToolResult({ toolUseId: toolCallId, result: shown, ...files, isError, isUnseen });
  }

  #readText(toolUseId: string, { content = '', contents, detailedContent }: Partial<Returned> = {}): string {
    const { toolName = '' } = this.toolCalls.get(toolUseId) ?? {};
    if (FILE_TOOLS.includes(toolName)) return content.replace(SHELL_NOTE, ''); // `detailedContent` is a diff
    if (contents?.some(({ type }) => type === 'image')) return textOfBlocks(contents);
    return (detailedContent || content).replace(SHELL_NOTE, '');
  }

  #describeFiles(toolUseId: string, text: string, returned?: Returned): Partial<ToolResult> {
    const { toolName, input } = this.toolCalls.get(toolUseId) ?? {};
    if (toolName === 'Read') {
      if (returned?.binaryResultsForLlm?.length) return { result: '[image]', fileResult: { kind: 'picture' } };
      return text.startsWith('%PDF-') ? {} : this.describeLines(toolUseId, text); // the runtime returns a PDF as text
    }
    const files = input?.changes ? readChangedFiles(returned?.detailedContent ?? '') : [];
    return files.length > 0 ? { fileResult: { kind: 'changes', files } } : {};
  }
}

export function tellCompaction(data: DataOf<'session.compaction_complete'>): AgentEvent {
  const { success, error, preCompactionTokens: before, postCompactionTokens: after } = data;
  if (!success) return { type: 'error', message: `Context compaction failed: ${error || 'unknown error'}` };
  const counts = before && after ? ` (${before} → ${after} tokens)` : '';
  return {
    type: 'info',
    message: `Compacted context to fit within limits${counts}`,
    statusType: 'compaction_complete',
  };
}
