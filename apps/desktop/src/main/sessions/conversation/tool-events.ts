import type { AgentEvent, FileResult, Message } from '@zorva-agent/core';
import { formatPathsToRelative, formatToolInputPaths } from '@zorva-agent/shared/attachments';
import { MODEL_REGISTRY } from '@zorva-agent/shared/config';
import { addToAnswer } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { INTERRUPTED } from '../session/messages.ts';
import { resolveToolDisplayMeta } from './tool-display.ts';

type ToolStart = Extract<AgentEvent, { type: 'tool_start' }>;
type ToolResult = Extract<AgentEvent, { type: 'tool_result' }>;
type Progress = Extract<AgentEvent, { type: 'task_progress' }>;
type Output = Extract<AgentEvent, { type: 'task_output' }>;

/** Longer results are cut before they are stored and shown. */
const MAX_PERSISTED_RESULT_CHARS = 200_000;

/**
 * When a call of one of these tools ends, the calls of its sub-agent are completed too, because their own results may
 * never arrive.
 */
const PARENT_TOOLS_FOR_CLEANUP = ['Task', 'TaskOutput'];

/** The output so far of the calls that are running. */
const outputs = new WeakMap<Message, string>();

/** Adds a call, or updates it, because runtimes may report a call a second time when its input is known. */
export function startTool(session: ManagedSession, event: ToolStart): void {
  const { toolName, toolUseId, intent, displayName, turnId, parentToolUseId } = event;
  const toolInput = shownInput(event, session.workingDirectory);
  const call = {
    toolName,
    toolUseId,
    toolInput,
    toolIntent: intent,
    toolDisplayName: displayName,
    toolDisplayMeta: resolveToolDisplayMeta(toolName, toolInput, session.workspace.rootPath),
    turnId,
    parentToolUseId,
  };
  const known = findCall(session, toolUseId);
  if (known && !fillIn(known, call)) return;
  const content = `Running ${toolName}...`;
  const message = known ?? addToAnswer(session, { role: 'tool', content, toolStatus: 'executing', ...call });
  session.tell({ type: 'tool_start', ...call }, message);
}

/** Adds missing fields to the call's message. Returns whether the input was one of them. */
function fillIn(message: Message, call: Partial<Message>): boolean {
  const hadInput = !isEmpty(message.toolInput);
  const hasInput = !isEmpty(call.toolInput);
  if (hasInput) {
    message.toolInput = call.toolInput;
    message.toolDisplayMeta = call.toolDisplayMeta;
  }
  message.toolIntent ||= call.toolIntent;
  message.toolDisplayName ||= call.toolDisplayName;
  message.parentToolUseId ||= call.parentToolUseId;
  return hasInput && !hadInput;
}

/**
 * Stores the result of a call. Adds the call if it is unknown, because a sub-agent in the background reports only
 * results.
 */
export function finishTool(session: ManagedSession, event: ToolResult): void {
  const { type, toolUseId, turnId, isError, isUnseen } = event;
  const known = findCall(session, toolUseId);
  if (known) outputs.delete(known);
  const toolName = event.toolName ?? known?.toolName ?? 'unknown';
  const result = shownResult(event.result, toolName, session.workingDirectory);
  if (known?.toolStatus === 'completed' && (!result || result === known.toolResult)) return;

  const parentToolUseId = known?.parentToolUseId || event.parentToolUseId;
  const fileResult = shownFiles(event.fileResult, session.workingDirectory);
  const outcome = {
    content: result,
    toolResult: result,
    fileResult,
    toolStatus: 'completed',
    isError,
    isUnseen,
    parentToolUseId,
  } as const;
  const message = known
    ? Object.assign(known, outcome)
    : addToAnswer(session, {
        role: 'tool',
        toolName,
        toolUseId,
        toolDisplayMeta: resolveToolDisplayMeta(toolName, undefined, session.workspace.rootPath),
        ...outcome,
      });
  session.tell({ type, toolUseId, toolName, result, turnId, parentToolUseId, isError }, message);
  if (PARENT_TOOLS_FOR_CLEANUP.includes(toolName)) finishChildren(session, toolUseId);
}

export function noteProgress(session: ManagedSession, event: Progress): void {
  const call = findCall(session, event.toolUseId);
  if (call) call.elapsedSeconds = event.elapsedSeconds;
  session.tell(event, call);
}

/**
 * Stores the output so far. It becomes a part of the result if the call is interrupted. For a call in the background, it
 * is also the text that `getTaskOutput` returns.
 */
export function noteOutput(session: ManagedSession, { toolUseId, output }: Output): void {
  const call = findCall(session, toolUseId);
  if (call?.toolStatus === 'backgrounded') call.toolResult = output;
  else if (call) outputs.set(call, output);
}

/** Ends every running call, because its turn was stopped or has ended. */
export function finishOpenTools(session: ManagedSession, reason?: string): void {
  // The calls of a sub-agent are finished before the sub-agent itself, because its end would complete them without an
  // error.
  for (const call of session.messages.toReversed()) {
    if (call.toolStatus === 'executing') interruptTool(session, call, reason);
  }
}

/** Ends a call for which the runtime has not reported a result. The result is the `reason`, and the output so far. */
export function interruptTool(session: ManagedSession, call: Message, reason = INTERRUPTED): void {
  const { toolUseId, toolName } = call;
  const result = [reason, outputs.get(call)].filter(Boolean).join('\n');
  if (toolUseId)
    finishTool(session, { type: 'tool_result', toolUseId, toolName, result, isError: true, isUnseen: true });
}

/** Completes the calls of a sub-agent. A command that it has left in the background continues without it. */
function finishChildren(session: ManagedSession, parentToolUseId: string): void {
  for (const message of session.messages) {
    const { toolUseId, toolName = 'unknown', toolStatus, toolResult: result = '', turnId } = message;
    if (message.parentToolUseId !== parentToolUseId || !toolUseId || toolStatus !== 'executing') continue;
    Object.assign(message, { toolStatus: 'completed', toolResult: result });
    session.tell({ type: 'tool_result', toolUseId, toolName, result, turnId, parentToolUseId }, message);
  }
}

function findCall({ messages }: ManagedSession, toolUseId: string): Message | undefined {
  return messages.find((message) => message.toolUseId === toolUseId);
}

/** Makes paths in the working folder relative to it, because pages open relative paths from that folder. */
function shownInput({ toolName, input }: ToolStart, workingDirectory?: string): Record<string, unknown> {
  const shown = formatToolInputPaths(input, workingDirectory);
  return toolName === 'mcp__session__call_llm' && shown.model ? { ...shown, model: fullModelId(shown.model) } : shown;
}

/** Returns the full id of the model for a short name such as "sonnet". */
function fullModelId(model: unknown): unknown {
  const name = String(model).toLowerCase();
  const findBy = (field: 'id' | 'shortName' | 'name') =>
    MODEL_REGISTRY.find((known) => known[field].toLowerCase() === name);
  return (findBy('id') ?? findBy('shortName') ?? findBy('name'))?.id ?? model;
}

/** Makes paths relative, except in the text of a file, and cuts long results. */
function shownResult(text: string, toolName: string, workingDirectory?: string): string {
  const result = toolName === 'Read' ? text : formatPathsToRelative(text, workingDirectory);
  if (result.length <= MAX_PERSISTED_RESULT_CHARS) return result;
  const note = `[Truncated for storage: ${result.length.toLocaleString()} chars total]`;
  return `${result.slice(0, MAX_PERSISTED_RESULT_CHARS)}\n\n${note}`;
}

function shownFiles(fileResult: FileResult | undefined, workingDirectory?: string): FileResult | undefined {
  if (fileResult?.kind !== 'changes') return fileResult;
  const shorten = (path: string) => formatPathsToRelative(path, workingDirectory);
  const files = fileResult.files.map((file) => ({
    ...file,
    path: shorten(file.path),
    formerPath: file.formerPath && shorten(file.formerPath),
  }));
  return { ...fileResult, files };
}

function isEmpty(input: Record<string, unknown> = {}): boolean {
  return Object.keys(input).length === 0;
}
