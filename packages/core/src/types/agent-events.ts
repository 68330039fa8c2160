import type { TypedError } from './errors.ts';
import type { FileResult } from './file-results.ts';

/**
 * An event that an agent reports while it works on a message. The events are the same for all runtimes. A turn ends
 * with "complete". If the events of a turn stop without "complete", the turn was interrupted.
 */
export type AgentEvent =
  | ((TextEvent | ToolEvent) & InTurn)
  | (BackgroundEvent & Pick<InTurn, 'turnId'>)
  | { type: 'status'; message: string; statusType?: 'compacting' | 'waiting' }
  | { type: 'info'; message: string; statusType?: 'compaction_complete' }
  | { type: 'error'; message: string }
  | { type: 'typed_error'; error: TypedError }
  /** Reported after each call of the model, and after the conversation was compacted. */
  | { type: 'usage_update'; usage: ContextUsage & Partial<TurnUsage> }
  /** The agent switched on a source during the turn, so the user's message must be sent again. */
  | { type: 'source_activated'; sourceSlug: string; originalMessage: string }
  | { type: 'complete'; usage?: TurnUsage };

/** The events of a model that works. After a failure, they show that the provider answers again. */
export const WORK_EVENTS: readonly string[] = [
  'text_delta',
  'text_complete',
  'tool_start',
  'tool_result',
] satisfies AgentEvent['type'][];

type TextEvent =
  /** `isIntermediate` is true for the model's reasoning, which is never the answer. */
  | { type: 'text_delta'; text: string; isIntermediate?: boolean }
  /**
   * `isIntermediate` is true for a text that is followed by more work in the same turn. Such a text is not the answer.
   */
  | { type: 'text_complete'; text: string; isIntermediate?: boolean };

type ToolEvent =
  | {
      type: 'tool_start';
      toolName: string;
      toolUseId: string;
      /** May be empty at first. The same call is then reported again with its input. */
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
      /** The runtime has not given the result to the model. */
      isUnseen?: boolean;
      input?: Record<string, unknown>;
    };

type BackgroundEvent =
  | { type: 'task_progress'; toolUseId: string; elapsedSeconds: number }
  /**
   * A sub-agent continues in the background. The runtime writes its output to `outputFile`. Without this file,
   * "task_output" events contain the output.
   */
  | { type: 'task_backgrounded'; toolUseId: string; taskId: string; intent?: string; outputFile?: string }
  | {
      type: 'shell_backgrounded';
      toolUseId: string;
      shellId: string;
      intent?: string;
      command?: string;
      outputFile?: string;
    }
  /**
   * Everything that a command has printed so far, or the latest text of a sub-agent. The call may be in the background
   * or not.
   */
  | { type: 'task_output'; toolUseId: string; output: string }
  /** A command or sub-agent in the background has ended. */
  | { type: 'task_ended'; toolUseId: string; isError: boolean };

interface InTurn {
  /**
   * All pieces of one text have the same `turnId`. If a piece with another `turnId` arrives before the text is
   * complete, the model has started the text again. The new piece then replaces the earlier ones.
   */
  turnId?: string;
  /** For an event from a sub-agent, the `toolUseId` of the call that started the sub-agent. */
  parentToolUseId?: string;
}

export interface ContextUsage {
  /**
   * The input of the latest model call, including the cache. This is the size of the context, not a sum of all calls.
   */
  inputTokens: number;
  /** The number of tokens that fit into the model's context. */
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
