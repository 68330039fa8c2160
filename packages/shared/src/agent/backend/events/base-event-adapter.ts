import type { AgentEvent } from '@zorva-agent/core';
import { readNumberedLines } from '@zorva-agent/core/utils';
import { createLogger, type ScopedLogger } from '../../../utils/index.ts';
import { textOf } from '../../gate/tool-call.ts';
import type { ReadCommandInfo } from './read-command.ts';

type ToolStart = Extract<AgentEvent, { type: 'tool_start' }>;
export type ToolResult = Extract<AgentEvent, { type: 'tool_result' }>;

/** More of a command's output is not kept. */
const MAX_COMMAND_OUTPUT_CHARS = 100_000;

/** Commands that print each line behind its number. */
const NUMBERING_COMMAND = /^(?:nl|cat -\w*n\w*) /;

/** What the runtimes' adapters share. An adapter turns what its runtime reports of one turn into events. */
export abstract class BaseEventAdapter {
  protected currentTurnId: string | undefined;
  /** The turn's calls as they were last told, by their ids. */
  protected readonly toolCalls = new Map<string, ToolStart>();
  protected readonly log: ScopedLogger;
  readonly #commandOutput = new Map<string, string>();
  readonly #blockReasons = new Map<string, string>();

  constructor(logScope: string) {
    this.log = createLogger(logScope);
  }

  /** Why a call is refused. The key is the call's id, or the tool's name where no id is known. */
  setBlockReason(key: string, reason: string): void {
    this.log.warn('Block reason recorded', { key, reason });
    this.#blockReasons.set(key, reason);
  }

  /** The reason of the first key that has one, which then has none. */
  protected consumeBlockReason(...keys: string[]): string | undefined {
    const key = keys.find((candidate) => this.#blockReasons.has(candidate));
    return key === undefined ? undefined : take(this.#blockReasons, key);
  }

  /** Collects what a running command writes, until its result is made. */
  protected accumulateOutput(toolUseId: string, text: string): void {
    const output = this.#commandOutput.get(toolUseId) ?? '';
    this.#commandOutput.set(toolUseId, (output + text).slice(0, MAX_COMMAND_OUTPUT_CHARS));
  }

  protected consumeOutput(toolUseId: string): string | undefined {
    return take(this.#commandOutput, toolUseId);
  }

  protected createToolStart(call: Omit<ToolStart, 'type' | 'turnId'>): ToolStart {
    const start: ToolStart = { type: 'tool_start', turnId: this.currentTurnId, ...call };
    this.toolCalls.set(call.toolUseId, start);
    return start;
  }

  /** A shell command that only reads a file is shown as a call of "Read". */
  protected createReadToolStart(
    { filePath, startLine, endLine, originalCommand }: ReadCommandInfo,
    call: Omit<ToolStart, 'type' | 'turnId' | 'toolName' | 'input'>,
  ): ToolStart {
    const limit = endLine ? endLine - (startLine ?? 1) + 1 : undefined;
    const input = { file_path: filePath, offset: startLine, limit, _command: originalCommand };
    return this.createToolStart({ ...call, toolName: 'Read', input });
  }

  /** The result of a "Read" that returns the lines of a file as they are, from the call's offset on. */
  protected describeLines(toolUseId: string, text: string): Pick<ToolResult, 'result' | 'fileResult'> {
    const { offset, _command: command } = this.toolCalls.get(toolUseId)?.input ?? {};
    const numbered = NUMBERING_COMMAND.test(textOf(command)) ? readNumberedLines(text) : undefined;
    const startLine = numbered?.startLine ?? (typeof offset === 'number' ? offset : 1);
    return { result: numbered?.content ?? text, fileResult: { kind: 'lines', startLine } };
  }

  protected createToolResult(result: Omit<ToolResult, 'type' | 'turnId' | 'toolName' | 'input'>): ToolResult {
    const { toolName, input, parentToolUseId } = this.toolCalls.get(result.toolUseId) ?? {};
    return { type: 'tool_result', turnId: this.currentTurnId, toolName, input, parentToolUseId, ...result };
  }
}

function take<Value>(map: Map<string, Value>, key: string): Value | undefined {
  const value = map.get(key);
  map.delete(key);
  return value;
}
