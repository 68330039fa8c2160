import type { TypedError } from './errors.ts';
import type { FileResult } from './file-results.ts';

/**
 * What an agent reports while it works on one message, whichever runtime it runs on. A turn ends with "complete";
 * one whose events end without it was interrupted.
 */
export type AgentEvent =
  | ((TextEvent | ToolEvent) & InTurn)
  | (BackgroundEvent & Pick<InTurn, 'turnId'>)
  | { type: 'status' | 'info' | 'error'; message: string }
  | { type: 'typed_error'; error: TypedError }
  /** After each call of the model, and when the conversation has become shorter. */
  | { type: 'usage_update'; usage: ContextUsage & Partial<TurnUsage> }
  /** A source was switched on in mid-turn: the user's message is to be sent again. */
  | { type: 'source_activated'; sourceSlug: string; originalMessage: string }
  | { type: 'complete'; usage?: TurnUsage };

type TextEvent =
  | { type: 'text_delta'; text: string }
  /** Intermediate text precedes further work of the turn: it is not the answer. */
  | { type: 'text_complete'; text: string; isIntermediate?: boolean };

type ToolEvent =
  | {
      type: 'tool_start';
      toolName: string;
      toolUseId: string;
      /** May be empty at first; the same call is then reported again with its input. */
      input: Record<string, unknown>;
      intent?: string;
      displayName?: string;
    }
  | {
      type: 'tool_result';
      toolUseId: string;
      toolName?: string;
      result: string;
      fileResult?: FileResult;
      isError: boolean;
      input?: Record<string, unknown>;
    };

type BackgroundEvent =
  | { type: 'task_progress'; toolUseId: string; elapsedSeconds: number }
  /** `outputFile`: where the runtime keeps what it puts out. Without one, "task_output" brings that. */
  | { type: 'task_backgrounded'; toolUseId: string; taskId: string; intent?: string; outputFile?: string }
  | {
      type: 'shell_backgrounded';
      toolUseId: string;
      shellId: string;
      intent?: string;
      command?: string;
      outputFile?: string;
    }
  /** All that a command has put out so far, or what a sub-agent has said last. */
  | { type: 'task_output'; toolUseId: string; output: string }
  /** What went on in the background has come to its end. */
  | { type: 'task_ended'; toolUseId: string; isError: boolean };

interface InTurn {
  /** Joins the pieces of one text to its end. Pieces with a new id replace those of a text that has not ended. */
  turnId?: string;
  /** The sub-agent's tool call under which this happened. */
  parentToolUseId?: string;
}

export interface ContextUsage {
  /** Of the latest model call, cache included: the size of the context, not a sum. */
  inputTokens: number;
  /** What the model can hold. */
  contextWindow?: number;
}

export interface TurnUsage extends ContextUsage {
  outputTokens: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  costUsd?: number;
}

/** Why a running turn was stopped. */
export type AbortReason =
  | 'user_stop'
  | 'plan_submitted'
  | 'auth_request'
  | 'redirect'
  | 'source_activated'
  | 'timeout'
  | 'internal_error';
