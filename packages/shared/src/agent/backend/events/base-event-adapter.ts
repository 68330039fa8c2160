import type { AgentEvent } from '@zorva-agent/core';
import { readNumberedLines } from '@zorva-agent/core/utils';
import { createLogger, type ScopedLogger } from '../../../utils/index.ts';
import { textOf } from '../../gate/tool-call.ts';
import type { ReadCommandInfo } from './read-command.ts';

/** One step of the model's task list. */
export interface Todo {
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
}

type ToolStart = Extract<AgentEvent, { type: 'tool_start' }>;
export type ToolResult = Extract<AgentEvent, { type: 'tool_result' }>;

/** Reported when a request to the model has failed and will be repeated. */
export const PROVIDER_AWAITED: AgentEvent = {
  type: 'status',
  message: 'AI サービスの応答を待っています。つながり次第、自動で続けます。',
  statusType: 'waiting',
};

/** The output of a command is cut at this length. */
const MAX_COMMAND_OUTPUT_CHARS = 100_000;

/** Commands that print each line with its number. */
const NUMBERING_COMMAND = /^(?:nl|cat -\w*n\w*) /;

/** A command that prints a file from its first line to its end. */
const WHOLE_FILE = /^cat [^|;&]+$/;

/** The shared part of the runtimes' adapters. An adapter turns the messages of one runtime's turn into events. */
export abstract class BaseEventAdapter {
  protected currentTurnId: string | undefined;
  /** The turn's tool calls, by their ids. If several events report the same call, the latest one is kept. */
  protected readonly toolCalls = new Map<string, ToolStart>();
  protected readonly log: ScopedLogger;
  readonly #commandOutput = new Map<string, string>();
  readonly #blockReasons = new Map<string, string>();
  #todoListCount = 0;
  #shownTodos = '[]';

  constructor(logScope: string) {
    this.log = createLogger(logScope);
  }

  /** Stores why a call is refused. The key is the call's id, or the tool's name when the id is unknown. */
  setBlockReason(key: string, reason: string): void {
    this.log.warn('Block reason recorded', { key, reason });
    this.#blockReasons.set(key, reason);
  }

  /** Finds the first key for which a reason is stored. Returns the reason and removes it. */
  protected consumeBlockReason(...keys: string[]): string | undefined {
    const key = keys.find((candidate) => this.#blockReasons.has(candidate));
    return key === undefined ? undefined : take(this.#blockReasons, key);
  }

  /** Collects the output of a running command until its result is created. Returns the output so far. */
  protected accumulateOutput(toolUseId: string, text: string): string {
    const output = ((this.#commandOutput.get(toolUseId) ?? '') + text).slice(0, MAX_COMMAND_OUTPUT_CHARS);
    this.#commandOutput.set(toolUseId, output);
    return output;
  }

  protected consumeOutput(toolUseId: string): string | undefined {
    return take(this.#commandOutput, toolUseId);
  }

  protected createToolStart(call: Omit<ToolStart, 'type' | 'turnId'>): ToolStart {
    const start: ToolStart = { type: 'tool_start', turnId: this.currentTurnId, ...call };
    this.toolCalls.set(call.toolUseId, start);
    return start;
  }

  /** Shows a shell command that only reads a file as a call of "Read". */
  protected createReadToolStart(
    { filePath, startLine, endLine, originalCommand }: ReadCommandInfo,
    call: Omit<ToolStart, 'type' | 'turnId' | 'toolName' | 'input'>,
  ): ToolStart {
    const limit = endLine ? endLine - (startLine ?? 1) + 1 : undefined;
    const input = { file_path: filePath, offset: startLine, limit, _command: originalCommand };
    return this.createToolStart({ ...call, toolName: 'Read', input });
  }

  /**
   * Describes the result of a "Read" whose text is an unchanged part of a file. `offset` in the call's input is the
   * number of the first line. After some commands, such as `tail`, this number is unknown, and `fileResult` is absent.
   */
  protected describeLines(toolUseId: string, text: string): Pick<ToolResult, 'result' | 'fileResult'> {
    const { offset, _command } = this.toolCalls.get(toolUseId)?.input ?? {};
    const command = textOf(_command);
    const numbered = NUMBERING_COMMAND.test(command) ? readNumberedLines(text) : undefined;
    if (numbered) return { result: numbered.content, fileResult: { kind: 'lines', startLine: numbered.startLine } };
    const startLine = typeof offset === 'number' ? offset : 1;
    const isKnown = !command || offset !== undefined || WHOLE_FILE.test(command);
    return { result: text, fileResult: isKnown ? { kind: 'lines', startLine } : undefined };
  }

  /**
   * Shows the model's task list as a call of "TodoWrite", because the pages display the latest one as the turn's task
   * list. Returns nothing if the list is the same as before.
   */
  protected createTodoList(todos: Todo[], result = 'Plan updated'): AgentEvent[] {
    const list = JSON.stringify(todos);
    if (list === this.#shownTodos) return [];
    this.#shownTodos = list;
    const toolUseId = `plan-${this.currentTurnId}-${this.#todoListCount++}`;
    const input = {
      todos: todos.map((todo) => (todo.status === 'in_progress' ? { ...todo, activeForm: todo.content } : todo)),
    };
    return [
      this.createToolStart({ toolUseId, toolName: 'TodoWrite', input }),
      this.createToolResult({ toolUseId, result, isError: false }),
    ];
  }

  protected createToolResult(result: Omit<ToolResult, 'type' | 'turnId' | 'toolName' | 'input'>): ToolResult {
    const { toolName, input, parentToolUseId } = this.toolCalls.get(result.toolUseId) ?? {};
    return { type: 'tool_result', turnId: this.currentTurnId, toolName, input, parentToolUseId, ...result };
  }
}

/** Puts the exit code of a failed command before its output, where the Claude runtime puts it and the pages read it. */
export function withExitCode(output: string, exitCode?: number | null): string {
  return exitCode && output ? `Exit code: ${exitCode}\n${output}` : output;
}

function take<Value>(map: Map<string, Value>, key: string): Value | undefined {
  const value = map.get(key);
  map.delete(key);
  return value;
}
