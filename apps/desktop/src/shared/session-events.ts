import {
  type AuthRequest,
  type BasePermissionRequest,
  type ContextUsage,
  type Message,
  type PermissionMode,
  type SessionPersistentFields,
  type ThinkingLevel,
  type TokenUsage,
  type ToolDisplayMeta,
  type TypedError,
  WORK_EVENTS,
} from '@zorva-agent/core';
import type { ChangeCommand } from './session-commands.ts';
import type { PageHeader, SessionStatus, TurnStatus } from './session.ts';

/** A change of a session or its conversation. The main process sends it to every window of the session's workspace. */
export type SessionEvent = (OfSession & EventContent) | { type: 'sessions_reordered' };

interface OfSession {
  sessionId: string;
  /** The message that was added to the conversation or changed. Pages show it as it is. */
  entry?: Message;
  /** The time of that message. */
  timestamp?: number;
}

/** An event without the fields that are added when it is sent, such as `sessionId`. */
export type EventContent =
  | TurnContent
  | TurnEnd
  | TurnProgress
  | UserRequest
  | SessionChange
  | FieldChange
  | SessionListChange;

/** The place of a text or a tool call in a turn. */
interface Place {
  /** The id of the assistant's turn to which the event belongs. */
  turnId?: string;
  /** For an event from a sub-agent, the `toolUseId` of the call that started the sub-agent. */
  parentToolUseId?: string;
}

type TurnContent =
  /**
   * A piece of a text that is still arriving. The event for the first piece contains the new message in its field
   * `entry`. Pages append the following pieces to that message.
   */
  | { type: 'text_delta'; delta: string; turnId?: string }
  /** `isIntermediate` marks a text between tool calls, which is not the turn's answer. */
  | ({ type: 'text_complete'; text: string; isIntermediate?: boolean } & Place)
  /** Sent twice for a call whose input was not known at first. The second event contains the input. */
  | ({
      type: 'tool_start';
      toolUseId: string;
      toolName: string;
      toolInput: Record<string, unknown>;
      toolIntent?: string;
      toolDisplayName?: string;
      toolDisplayMeta?: ToolDisplayMeta;
    } & Place)
  | ({
      type: 'tool_result';
      toolUseId: string;
      toolName: string;
      result: string;
      isError?: boolean;
    } & Place)
  | { type: 'task_backgrounded'; toolUseId: string; taskId: string; intent?: string; turnId?: string }
  | {
      type: 'shell_backgrounded';
      toolUseId: string;
      shellId: string;
      intent?: string;
      command?: string;
      turnId?: string;
    }
  | { type: 'task_progress'; toolUseId: string; elapsedSeconds: number; turnId?: string };

type TurnEnd =
  /** The turn has ended. If `hasUnread` is absent, the session's unread mark does not change. */
  | { type: 'complete'; tokenUsage?: TokenUsage; hasUnread?: boolean }
  /**
   * The user has stopped the turn. `message` is the notice about this in the conversation. It is absent if no notice is
   * shown.
   */
  | { type: 'interrupted'; message?: Message }
  /**
   * The turn has failed, or the main process did not accept a message. In the second case, `refusedMessageId` is the id
   * that the page gave that message.
   */
  | { type: 'error'; error: string; refusedMessageId?: string }
  | { type: 'typed_error'; error: TypedError };

type TurnProgress =
  | ({ type: 'status' } & TurnStatus)
  | { type: 'info'; message: string; statusType?: 'compaction_complete'; level?: Message['infoLevel'] }
  | { type: 'usage_update'; tokenUsage: ContextUsage }
  /**
   * A source that the agent needed can be used now. The main process therefore sends `originalMessage` to the agent
   * again.
   */
  | { type: 'source_activated'; sourceSlug: string; originalMessage: string };

type UserRequest =
  | { type: 'permission_request'; request: PermissionRequest }
  /**
   * The permission request is no longer open, because the user has answered it in one of the windows or the turn has
   * ended.
   */
  | { type: 'permission_resolved'; requestId: string }
  | { type: 'plan_submitted'; message: Message }
  | { type: 'auth_request'; message: Message; request: AuthRequest }
  /** The source's address has changed since the user saw the sign-in request, so the user must confirm the new address. */
  | { type: 'auth_address_changed'; requestId: string; sourceUrl?: string; error: string }
  | { type: 'auth_completed'; requestId: string; success: boolean; cancelled?: boolean; error?: string };

type SessionChange =
  | {
      type: 'user_message';
      message: Message;
      status: 'accepted' | 'queued' | 'processing';
      /** The id that the page gave the message before the main process accepted it. */
      optimisticMessageId?: string;
    }
  | { type: 'title_regenerating'; isRegenerating: boolean }
  | { type: 'async_operation'; isOngoing: boolean }
  /** The session's file or its draft could not be written. The changes are still in memory, and the windows show them. */
  | { type: 'save_failed'; subject: 'session' | 'draft'; error: string }
  /** Another program, such as a second instance of the application, has written messages into the session's file. */
  | { type: 'conversation_changed'; summary: Partial<PageHeader> };

/** Events that set stored fields of the session. `changedFields` returns these fields. */
export type FieldChange =
  | { type: 'title_generated'; title: string }
  /** Another program has changed the name in the session's file. */
  | { type: 'name_changed'; name?: string }
  | { type: 'working_directory_changed'; workingDirectory: string }
  /** `model` is null if the session uses the default model of the workspace or the connection. */
  | { type: 'session_model_changed'; model: string | null }
  | { type: 'connection_changed'; connectionSlug: string }
  | { type: 'permission_mode_changed'; permissionMode: PermissionMode }
  | { type: 'thinking_level_changed'; thinkingLevel: ThinkingLevel }
  | { type: 'unread_changed'; hasUnread: boolean }
  | { type: 'sources_changed'; enabledSourceSlugs: string[] }
  | { type: 'labels_changed'; labels: string[] }
  | { type: 'session_status_changed'; sessionStatus: SessionStatus }
  | { type: 'session_flagged' }
  | { type: 'session_unflagged' }
  | { type: 'session_archived' }
  | { type: 'session_unarchived' }
  | { type: 'session_shared'; sharedUrl: string }
  | { type: 'session_unshared' }
  /** The session was archived together with its sub-sessions. `count` is their number, including the session itself. */
  | { type: 'session_archived_cascade'; count: number };

type SessionListChange =
  | { type: 'session_created'; parentSessionId?: string }
  /** `isFolderMissing` means that another program has deleted or moved the session's folder. */
  | { type: 'session_deleted'; isFolderMissing?: true }
  | { type: 'session_deleted_cascade'; count: number };

export interface PermissionRequest extends BasePermissionRequest {
  sessionId: string;
}

/**
 * Returns the event that describes what a command changes. The main process stores the change and sends the event to the
 * windows. The page that has sent the command does not wait for it, and changes the same fields at once.
 */
export function eventOfCommand(command: ChangeCommand): FieldChange {
  switch (command.type) {
    case 'flag':
      return { type: 'session_flagged' };
    case 'unflag':
      return { type: 'session_unflagged' };
    case 'archive':
      return { type: 'session_archived' };
    case 'unarchive':
      return { type: 'session_unarchived' };
    case 'rename':
      return { type: 'title_generated', title: command.name };
    case 'setSessionStatus':
      return { type: 'session_status_changed', sessionStatus: command.state };
    case 'setLabels':
      return { type: 'labels_changed', labels: command.labels };
    case 'setPermissionMode':
      return { type: 'permission_mode_changed', permissionMode: command.mode };
    case 'setThinkingLevel':
      return { type: 'thinking_level_changed', thinkingLevel: command.level };
    case 'markUnread':
      return { type: 'unread_changed', hasUnread: true };
    case 'setConnection':
      return { type: 'connection_changed', connectionSlug: command.connectionSlug };
    case 'setSources':
      return { type: 'sources_changed', enabledSourceSlugs: command.sourceSlugs };
    case 'updateWorkingDirectory':
      return { type: 'working_directory_changed', workingDirectory: command.dir };
  }
}

export function nextStatus(status: TurnStatus | undefined, event: EventContent): TurnStatus | undefined {
  switch (event.type) {
    case 'status':
      return { message: event.message, statusType: event.statusType };
    case 'info':
      return event.statusType === 'compaction_complete' ? undefined : status;
    case 'user_message':
      // When a queued message follows a turn, that turn ends without a "complete" event.
      return event.status === 'processing' ? undefined : status;
    case 'complete':
    case 'interrupted':
    case 'error':
    case 'typed_error':
      return undefined;
    default:
      return status?.statusType === 'waiting' && WORK_EVENTS.includes(event.type) ? undefined : status;
  }
}

/** Returns the stored fields that an event sets. They depend only on the event, and not on the session's earlier state. */
export function changedFields(event: FieldChange): Partial<SessionPersistentFields> {
  switch (event.type) {
    case 'title_generated':
      return { name: event.title };
    case 'name_changed':
      return { name: event.name };
    case 'working_directory_changed':
      return { workingDirectory: event.workingDirectory };
    case 'session_model_changed':
      return { model: event.model ?? undefined };
    case 'connection_changed':
      return { llmConnection: event.connectionSlug };
    case 'permission_mode_changed':
      return { permissionMode: event.permissionMode };
    case 'thinking_level_changed':
      return { thinkingLevel: event.thinkingLevel };
    case 'unread_changed':
      return { hasUnread: event.hasUnread };
    case 'sources_changed':
      return { enabledSourceSlugs: event.enabledSourceSlugs };
    case 'labels_changed':
      return { labels: event.labels };
    case 'session_status_changed':
      return { sessionStatus: event.sessionStatus };
    case 'session_flagged':
      return { isFlagged: true };
    case 'session_unflagged':
      return { isFlagged: false };
    case 'session_archived':
    case 'session_archived_cascade':
      return { isArchived: true, archivedAt: Date.now() };
    case 'session_unarchived':
      return { isArchived: false, archivedAt: undefined };
    case 'session_shared':
      return { sharedUrl: event.sharedUrl };
    case 'session_unshared':
      return { sharedUrl: undefined, sharedId: undefined };
  }
}
