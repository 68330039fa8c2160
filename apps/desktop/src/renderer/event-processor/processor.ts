import { changedFields, nextStatus } from '../../shared/session-events.ts';
import type { Message, Session, SessionEvent } from '../../shared/types.ts';
import { createMessage, excuseLongOutput, placeMessage } from './messages.ts';

export type EventOfSession = Extract<SessionEvent, { sessionId: string }>;
type EventOf<Type extends SessionEvent['type']> = Extract<SessionEvent, { type: Type }>;

/** Returns the session after the event. The arguments are not changed, and unchanged messages stay the same objects. */
export function processEvent(session: Session, event: EventOfSession): Session {
  const { entry } = event;
  const message = entry && excuseLongOutput(entry);
  const shown = message ? { ...session, messages: placeMessage(session.messages, message) } : session;
  return { ...shown, currentStatus: nextStatus(session.currentStatus, event), ...changeOf(shown, event) };
}

/** Returns the session's fields that the event changes. `processEvent` has already placed the message `event.entry`. */
function changeOf(session: Session, event: EventOfSession): Partial<Session> {
  const { messages } = session;
  switch (event.type) {
    case 'text_delta':
      return event.entry ? {} : { messages: continueText(messages, event.delta) };
    case 'text_complete':
      return event.isIntermediate ? {} : { lastMessageRole: 'assistant', lastMessageAt: Date.now() };
    case 'user_message':
      return handleUserMessage(session, event);
    case 'complete': {
      const { tokenUsage = session.tokenUsage, hasUnread = session.hasUnread } = event;
      return { isProcessing: false, messages: withoutStatusLines(messages), tokenUsage, hasUnread };
    }
    case 'interrupted': {
      const others = withoutStatusLines(messages);
      return { isProcessing: false, messages: event.message ? placeMessage(others, event.message) : others };
    }
    case 'error':
    case 'typed_error':
      return { isProcessing: false };
    case 'status': {
      const { message, statusType } = event;
      // This status is repeated, and it is over as soon as the model continues. So it gets no line in the turn.
      if (statusType === 'waiting') return {};
      const line = createMessage(messages, { role: 'status', content: message, statusType });
      return { messages: placeMessage(messages, line) };
    }
    case 'info':
      // An event with a `statusType` reports that a compaction has finished, so the status line of the compaction is
      // removed.
      return event.statusType ? { messages: withoutStatusLines(messages, 'compacting') } : {};
    case 'usage_update':
      return handleUsageUpdate(session, event);
    case 'plan_submitted':
      return { messages: placeMessage(messages, event.message), lastMessageRole: 'plan' };
    case 'auth_request':
      return { messages: placeMessage(messages, event.message), isProcessing: false };
    case 'conversation_changed':
      return event.summary;
    case 'async_operation':
      return { isAsyncOperationOngoing: event.isOngoing };
    case 'title_regenerating':
      return { isRegeneratingTitle: event.isRegenerating };
    case 'title_generated':
      return { ...changedFields(event), isRegeneratingTitle: false };
    // Of the session, these events change at most the message `event.entry`.
    case 'tool_start':
    case 'tool_result':
    case 'task_backgrounded':
    case 'shell_backgrounded':
    case 'task_progress':
    case 'source_activated':
    case 'permission_request':
    case 'permission_resolved':
    case 'auth_address_changed':
    case 'auth_completed':
    case 'save_failed':
    case 'session_created':
    case 'session_deleted':
    case 'session_deleted_cascade':
      return {};
    default:
      return changedFields(event);
  }
}

function continueText(messages: Message[], delta: string): Message[] {
  const index = messages.findLastIndex(({ isStreaming }) => isStreaming);
  const message = messages[index];
  return message ? messages.with(index, { ...message, content: message.content + delta }) : messages;
}

/** Replaces the page's own copy of a sent message, or adds a message that was sent from elsewhere. */
function handleUserMessage(session: Session, event: EventOf<'user_message'>): Partial<Session> {
  const { message, status, optimisticMessageId } = event;
  const isQueued = status === 'queued';
  const own = session.messages.findLast(({ id }) => id === message.id);
  // This event is out of date, because the message is already being processed.
  if (isQueued && own?.isQueued === false) return {};
  // When a queued message follows a turn, that turn ends without a "complete" event. So its status lines are removed
  // here.
  const isNextTurn = status === 'processing';
  const earlier = isNextTurn ? withoutStatusLines(session.messages) : session.messages;
  return {
    messages: placeMessage(earlier, { ...message, isPending: false, isQueued }, optimisticMessageId),
    lastMessageAt: Date.now(),
    lastMessageRole: 'user',
    isProcessing: session.isProcessing || !isQueued,
  };
}

function handleUsageUpdate({ tokenUsage }: Session, event: EventOf<'usage_update'>): Partial<Session> {
  const { inputTokens, contextWindow } = event.tokenUsage;
  const sums = tokenUsage ?? { outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 };
  return { tokenUsage: { ...sums, inputTokens, contextWindow: contextWindow || tokenUsage?.contextWindow } };
}

/** Removes status lines, which exist only in pages. Returns the same list if there are none. */
function withoutStatusLines(messages: Message[], statusType?: Message['statusType']): Message[] {
  const isGone = (message: Message) => message.role === 'status' && (!statusType || message.statusType === statusType);
  return messages.some(isGone) ? messages.filter((message) => !isGone(message)) : messages;
}
