import { changedFields } from '../../shared/session-events.ts';
import type { Session, SessionEvent } from '../../shared/types.ts';
import { type Change, placeMessage } from './messages.ts';
import { handleTextComplete, handleTextDelta } from './text.ts';
import { changeCall, handleToolResult, handleToolStart } from './tools.ts';
import * as turn from './turn.ts';

export type EventOfSession = Extract<SessionEvent, { sessionId: string }>;

/** The session after the event. Nothing given is changed, and messages that stay the same are the same objects. */
export function processEvent(session: Session, event: EventOfSession): Session {
  return { ...session, ...changeOf(session, event) };
}

function changeOf(session: Session, event: EventOfSession): Change {
  switch (event.type) {
    case 'text_delta':
      return handleTextDelta(session, event);
    case 'text_complete':
      return handleTextComplete(session, event);
    case 'tool_start':
      return handleToolStart(session, event);
    case 'tool_result':
      return handleToolResult(session, event);
    case 'task_backgrounded':
      return changeCall(session, event.toolUseId, { toolStatus: 'backgrounded', taskId: event.taskId });
    case 'shell_backgrounded':
      return changeCall(session, event.toolUseId, { toolStatus: 'backgrounded', shellId: event.shellId });
    case 'task_progress':
      return changeCall(session, event.toolUseId, { elapsedSeconds: event.elapsedSeconds });
    case 'user_message':
      return turn.handleUserMessage(session, event);
    case 'complete':
      return turn.handleComplete(session, event);
    case 'interrupted':
      return turn.handleInterrupted(session, event);
    case 'error':
    case 'typed_error':
      return turn.handleError(session, event);
    case 'status':
      return turn.handleStatus(session, event);
    case 'info':
      return turn.handleInfo(session, event);
    case 'usage_update':
      return turn.handleUsageUpdate(session, event);
    case 'plan_submitted':
      return { messages: placeMessage(session.messages, event.message), lastMessageRole: 'plan' };
    case 'auth_request':
      return { messages: placeMessage(session.messages, event.message), isProcessing: false };
    case 'auth_address_changed':
      return turn.changeAuthRequest(session, event, { authSourceUrl: event.sourceUrl, authError: event.error });
    case 'auth_completed':
      return turn.handleAuthCompleted(session, event);
    case 'conversation_changed':
      return event.summary;
    case 'async_operation':
      return { isAsyncOperationOngoing: event.isOngoing };
    case 'title_regenerating':
      return { isRegeneratingTitle: event.isRegenerating };
    case 'title_generated':
      return { ...changedFields(event), isRegeneratingTitle: false };
    default:
      return changedFields(event);
  }
}
