import { randomUUID } from 'node:crypto';
import type { AgentEvent } from '@zorva-agent/core';
import * as z from 'zod';
import {
  BaseEventAdapter,
  PROVIDER_AWAITED,
  withExitCode,
  type Todo,
  type ToolResult,
} from '../backend/events/base-event-adapter.ts';
import { textOfBlocks } from '../backend/events/content-blocks.ts';
import { parseReadCommand } from '../backend/events/read-command.ts';
import { textOf, type ToolCall } from '../gate/tool-call.ts';
import { toChangedFile } from '../kept-runtime/patch.ts';
import type { Item, Notice } from './protocol.ts';

type ItemOf<Type> = Extract<Item, { type: Type }>;
type PlanStep = Extract<Notice, { method: 'turn/plan/updated' }>['plan'][number];
type TextComplete = Extract<AgentEvent, { type: 'text_complete' }>;

const MAX_RESULT_CHARS = 100_000;
const ACTION_NAMES: Record<string, string> = { listFiles: 'List Files', search: 'Search' };

/**
 * Turns the app-server's notifications about one turn into events. Sub-agents, which have threads of their own, are not
 * included.
 */
export class CodexEventAdapter extends BaseEventAdapter {
  readonly #findCall: (id: string) => ToolCall | undefined;
  readonly #completed = new Set<string>();
  /** A text of the model that is held back, because the model has not said whether the text is the turn's answer. */
  #unsettledText: TextComplete | undefined;
  /** Set when the turn is interrupted. Codex then ends the running commands, and does not give the model their output. */
  isInterrupted = false;

  /** `findCall` returns a call as the model made it. Codex itself reports "bash -lc ls" for the command "ls". */
  constructor(findCall: (id: string) => ToolCall | undefined) {
    super('codex-event');
    this.#findCall = findCall;
    this.currentTurnId = randomUUID();
  }

  adapt(notice: Notice): AgentEvent[] {
    if (notice.method === 'turn/completed') return this.#endText(false);
    return this.#settleText(this.#toEvents(notice));
  }

  #toEvents(notice: Notice): AgentEvent[] {
    switch (notice.method) {
      case 'item/started':
        this.#completed.delete(notice.item.id);
        return this.#start(notice.item);
      case 'item/completed':
        if (this.#completed.has(notice.item.id)) return []; // a declined command is reported as completed twice
        this.#completed.add(notice.item.id);
        return this.#complete(notice.item);
      case 'item/agentMessage/delta':
        return this.#addPiece(notice, false);
      case 'item/reasoning/summaryTextDelta':
      case 'item/reasoning/textDelta':
        return this.#addPiece(notice, true);
      case 'item/commandExecution/outputDelta': {
        const { itemId: toolUseId, delta } = notice;
        return [{ type: 'task_output', toolUseId, output: this.accumulateOutput(toolUseId, delta) }];
      }
      case 'item/mcpToolCall/progress':
        return notice.message ? [{ type: 'status', message: notice.message }] : [];
      case 'turn/plan/updated':
        return this.createTodoList(notice.plan.map(toTodo), notice.explanation || undefined);
      case 'thread/tokenUsage/updated': {
        // Codex's `inputTokens` already includes the cached tokens, so they are not added.
        const { last, modelContextWindow } = notice.tokenUsage;
        const { inputTokens, outputTokens, cachedInputTokens: cacheReadTokens } = last;
        const contextWindow = modelContextWindow ?? undefined;
        return [{ type: 'usage_update', usage: { inputTokens, outputTokens, cacheReadTokens, contextWindow } }];
      }
      case 'error':
        return notice.willRetry ? [PROVIDER_AWAITED] : [];
      case 'configWarning':
        return [{ type: 'info', message: `Config warning: ${notice.summary || 'Configuration issue'}` }];
      case 'windows/worldWritableWarning': {
        const more = notice.extraCount > 0 ? ` (+${notice.extraCount} more)` : '';
        const paths = notice.samplePaths.slice(0, 3).join(', ');
        return [{ type: 'info', message: `Security: World-writable paths found: ${paths}${more}` }];
      }
      default:
        return [];
    }
  }

  #addPiece({ delta: text, itemId }: { delta: string; itemId: string }, isIntermediate: boolean): AgentEvent[] {
    return text ? [{ type: 'text_delta', text, isIntermediate, turnId: this.#textId(itemId) }] : [];
  }

  /**
   * Shows the text before a call, which Codex reports only after the user has allowed it. The text often explains why the
   * call is needed.
   */
  expectCall(): AgentEvent[] {
    return this.#endText(true);
  }

  /** Shows a refused call that the app-server does not report. */
  showRefused(toolUseId: string, { name, input }: ToolCall, reason: string): AgentEvent[] {
    return this.#settleText([
      this.createToolStart({ toolUseId, toolName: name, input }),
      this.createToolResult({ toolUseId, result: reason, isError: true }),
    ]);
  }

  /**
   * Holds back a text until the next event if the model did not say whether the text is its answer. If a tool call
   * comes next, the text is not the answer.
   */
  #settleText(events: AgentEvent[]): AgentEvent[] {
    const [next] = events;
    if (next?.type !== 'tool_start' && next?.type !== 'text_delta' && next?.type !== 'text_complete') return events;
    const settled = this.#endText(next.type === 'tool_start');
    if (next.type !== 'text_complete' || next.isIntermediate !== undefined) return [...settled, ...events];
    this.#unsettledText = next;
    return settled;
  }

  #endText(isIntermediate: boolean): AgentEvent[] {
    const text = this.#unsettledText;
    this.#unsettledText = undefined;
    return text ? [{ ...text, isIntermediate }] : [];
  }

  /** Includes the turn, because the pages merge texts that share an id. */
  #textId(itemId: string): string {
    return `${this.currentTurnId}__${itemId}`;
  }

  #start(item: Item): AgentEvent[] {
    const start = (toolName: string, input: ToolCall['input'], labels?: { intent?: string; displayName?: string }) => [
      this.createToolStart({ toolUseId: item.id, toolName, input, ...labels }),
    ];
    switch (item.type) {
      case 'commandExecution':
        return [this.#startCommand(item)];
      case 'fileChange':
        return start('Edit', { changes: item.changes });
      case 'mcpToolCall': {
        const [intent, displayName] = ['_intent', '_displayName'].map(
          (label) => z.string().safeParse(item.arguments[label]).data,
        );
        return start(`mcp__${item.server}__${item.tool}`, item.arguments, { intent, displayName });
      }
      case 'webSearch':
        return start('WebSearch', { query: item.query }, { intent: `Searching for: ${item.query}` });
      case 'imageView':
        return start('Read', { file_path: item.path });
      case 'collabAgentToolCall':
        return start(`CollabAgent:${item.tool}`, { prompt: item.prompt });
      case 'contextCompaction':
        return [{ type: 'status', message: 'Compacting context...', statusType: 'compacting' }];
      default:
        return [];
    }
  }

  #startCommand({ id: toolUseId, command: wrapped, cwd, commandActions }: ItemOf<'commandExecution'>): AgentEvent {
    const command = textOf(this.#findCall(toolUseId)?.input.command ?? wrapped);
    // Only a command with a single action may be shown as "Read".
    const action = commandActions.length === 1 ? commandActions[0] : undefined;
    // Codex leaves the backslashes of an escaped path, as in `cat my\ notes.txt`.
    const filePath = action?.type === 'read' && action.path?.replace(/\\(?=[\s()&'])/g, '');
    const parsed = parseReadCommand(command);
    const read = filePath ? { ...parsed, filePath, originalCommand: command } : parsed;
    if (read) return this.createReadToolStart(read, { toolUseId });
    const displayName = ACTION_NAMES[action?.type ?? ''];
    return this.createToolStart({ toolUseId, toolName: 'Bash', input: { command, cwd }, displayName });
  }

  #complete(item: Item): AgentEvent[] {
    const { id: toolUseId, status } = item;
    const hasFailed = status === 'failed' || status === 'declined';
    const finish = (text: string, isError = hasFailed, fileResult?: ToolResult['fileResult']) => {
      const result = this.consumeBlockReason(toolUseId) ?? cut(text);
      return [this.createToolResult({ toolUseId, result, isError, fileResult: isError ? undefined : fileResult })];
    };
    const say = (text: string, isIntermediate?: boolean): AgentEvent[] =>
      text ? [{ type: 'text_complete', text, isIntermediate, turnId: this.#textId(toolUseId) }] : [];
    switch (item.type) {
      case 'userMessage':
        return []; // the session already shows it
      case 'agentMessage':
        return say(item.text, item.phase ? item.phase === 'commentary' : undefined);
      case 'reasoning':
        return say(item.summary.join('\n') || item.content.join('\n'), true);
      case 'commandExecution': {
        // The streamed pieces are the second choice, because Codex damages a character that is split between two.
        const streamed = this.consumeOutput(toolUseId);
        const printed = item.aggregatedOutput || streamed || '';
        if (this.isInterrupted && status === 'failed') {
          const result = cut(['Interrupted', printed].filter(Boolean).join('\n'));
          return [this.createToolResult({ toolUseId, result, isError: true, isUnseen: true })];
        }
        const isError = hasFailed || Boolean(item.exitCode);
        const isRead = this.toolCalls.get(toolUseId)?.toolName === 'Read';
        const silence = isError ? explainSilence(item) : isRead ? '' : 'Success';
        const output = withExitCode(printed, item.exitCode) || silence;
        if (!isRead || isError) return finish(output, isError);
        const { result, fileResult } = this.describeLines(toolUseId, output);
        return finish(result, isError, fileResult);
      }
      case 'fileChange': {
        const lines = item.changes.map(({ kind, path }) => `${kind.type}: ${path}`);
        const text = [hasFailed ? 'Patch failed:' : 'Applied:', ...lines].join('\n');
        return finish(text, hasFailed, { kind: 'changes', files: item.changes.map(toChangedFile) });
      }
      case 'mcpToolCall': {
        const text = textOfBlocks(item.result?.content ?? []);
        const failure = item.error?.message.replace(/\n+Stack backtrace:\n[^]*/, '');
        return finish(failure ?? (text || 'Success'), hasFailed || Boolean(item.error));
      }
      case 'webSearch':
        return finish(`Web search completed for: "${item.query}"`);
      case 'imageView':
        return finish('[image]', hasFailed, { kind: 'picture' });
      case 'collabAgentToolCall': {
        const answers = Object.values(item.agentsStates).flatMap(({ message }) => message || []);
        const silence = status === 'completed' ? 'Collaborative task completed' : `Status: ${status}`;
        return finish(answers.join('\n\n') || silence);
      }
      case 'contextCompaction':
        return [{ type: 'info', message: 'Compacted context to fit within limits', statusType: 'compaction_complete' }];
    }
  }
}

function toTodo({ step: content, status }: PlanStep): Todo {
  if (status === 'inProgress') return { content, status: 'in_progress' };
  return { content, status: status === 'completed' ? status : 'pending' };
}

function explainSilence({ status, exitCode }: ItemOf<'commandExecution'>): string {
  if (status === 'declined') return 'Command blocked by permission policy';
  return typeof exitCode === 'number' ? `Exit code: ${exitCode}` : 'Command failed';
}

function cut(text: string): string {
  if (text.length <= MAX_RESULT_CHARS) return text;
  const [total, shown] = [text.length, MAX_RESULT_CHARS].map((count) => count.toLocaleString());
  return `${text.slice(0, MAX_RESULT_CHARS)}\n\n[Output truncated: ${total} chars total, showing first ${shown}]`;
}
