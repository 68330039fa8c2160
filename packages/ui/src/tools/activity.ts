import type { FileResult, Message, ToolDisplayMeta } from '@zorva-agent/core';

export type ActivityStatus = 'pending' | 'running' | 'completed' | 'error' | 'backgrounded';

/** One row of an assistant turn. */
export interface ActivityItem {
  /** The id of the message that this row was made from. */
  id: string;
  type: 'tool' | 'status' | 'intermediate' | 'plan';
  status: ActivityStatus;
  timestamp: number;
  /** How many sub-agents are nested around this activity. It is 0 for the activities of the main agent. */
  depth: number;
  /** The tool's result. In a row without a tool, the row's own text. */
  content?: string;
  toolName?: string;
  toolUseId?: string;
  /** The input can have any form, because the model wrote it. Use `readToolCall` to read it. */
  toolInput?: Record<string, unknown>;
  fileResult?: FileResult;
  intent?: string;
  displayName?: string;
  toolDisplayMeta?: ToolDisplayMeta;
  error?: string;
  /** For an activity of a sub-agent, the `toolUseId` of the call that started the sub-agent. */
  parentId?: string;
  statusType?: string;
  /** Distinguishes the model's reasoning from its comments. */
  isReasoning?: boolean;
  taskId?: string;
  shellId?: string;
  elapsedSeconds?: number;
}

export interface TodoItem {
  content: string;
  status: 'pending' | 'in_progress' | 'completed' | 'interrupted';
  /** The text that replaces `content` while the item is in progress, such as "Running the tests". */
  activeForm?: string;
}

export function toolMessageToActivity(message: Message): ActivityItem {
  const { id, toolName, toolUseId, toolInput, fileResult, toolDisplayMeta, timestamp } = message;
  const content = message.toolResult || message.content;
  return {
    id,
    toolName,
    toolUseId,
    toolInput,
    fileResult,
    toolDisplayMeta,
    timestamp,
    content,
    type: 'tool',
    status: getActivityStatus(message),
    depth: 0,
    intent: message.toolIntent,
    displayName: message.toolDisplayName,
    parentId: message.parentToolUseId,
    error: message.isError ? stripErrorTags(content) : undefined,
  };
}

export function getActivityStatus(message: Message): ActivityStatus {
  // The tool succeeded, but its result was too long. The result was saved to a file, which the agent reads instead.
  if (message.errorCode === 'response_too_large') return 'completed';
  if (message.isError) return 'error';
  if (hasResult(message)) return 'completed';
  return message.toolStatus === 'pending' ? 'pending' : 'running';
}

export function hasResult({ toolStatus, toolResult }: Message): boolean {
  return toolStatus === 'completed' || toolResult !== undefined;
}

export function isFinished({ status }: ActivityItem): boolean {
  return status === 'completed' || status === 'error';
}

export function stripErrorTags(text: string): string {
  return text
    .replace(/<\/?(error|tool_use_error)>/gi, '')
    .replace(/^\[ERROR\]\s*/i, '')
    .trim();
}
