/*
 * Works out which session fields change when a turn starts, ends, breaks off or reports something
 * on its way. Each handler takes the session and one event and returns a set of fields, not a
 * whole session. A turn that completes, or gives way to the next message, goes through
 * `closeTurn`, while an interruption or an error marks calls without a result as failed.
 */
import type { Message, Session } from '../../shared/types.ts';
import { type Change, changeMessages, createMessage, type EventOf, placeMessage, removeMessages } from './messages.ts';
import { failOpenCalls } from './tools.ts';

/**
 * The key `currentStatus` has to be present: spread over a session, an explicit undefined clears
 * the old status, whereas a missing key would keep it.
 */
const IDLE = { isProcessing: false, currentStatus: undefined } as const;

/** Confirms the page's own copy, or brings a message that was sent from elsewhere. */
export function handleUserMessage(session: Session, event: EventOf<'user_message'>): Change {
  const { message, status, optimisticMessageId } = event;
  const own = session.messages.findLast(({ id }) => id === message.id || id === optimisticMessageId);
  const isQueued = status === 'queued';
  if (isQueued && own?.isQueued === false) return {}; // it was taken up already
  // No "complete" comes between a turn and the message that has waited for its end.
  const isNextTurn = status === 'processing';
  const earlier = isNextTurn ? closeTurn(session.messages) : session.messages;
  // The page's own copy wins over the event's message, except for the id, the time and the two
  // flags.
  const confirmed = { ...(own ?? message), id: message.id, timestamp: message.timestamp, isPending: false, isQueued };
  // A copy that already has the final id keeps its index. `indexOf` compares by identity, so
  // `closeTurn` must pass that message on as the same object: given -1, `with` would replace the
  // last message. A queued message leaves `isProcessing` as it was.
  return {
    messages:
      own?.id === message.id ? earlier.with(earlier.indexOf(own), confirmed) : placeMessage(earlier, confirmed, own),
    lastMessageAt: Date.now(),
    lastMessageRole: 'user',
    isProcessing: session.isProcessing || !isQueued,
    ...(isNextTurn && { currentStatus: undefined }),
  };
}

export function handleComplete(session: Session, event: EventOf<'complete'>): Change {
  // The defaults apply only to undefined, so `hasUnread: false` in the event overrides true in the
  // session.
  const { tokenUsage = session.tokenUsage, hasUnread = session.hasUnread } = event;
  return { ...IDLE, messages: closeTurn(session.messages), tokenUsage, hasUnread };
}

/** The text that streams stays open: its last piece and its end are still to come. */
export function handleInterrupted(session: Session, { message }: EventOf<'interrupted'>): Change {
  // An open call that already has a result is left as it is, so real output is not replaced by
  // this text.
  const messages = failOpenCalls(removeMessages(session.messages, isStatusLine), 'Interrupted');
  return { ...IDLE, messages: message ? placeMessage(messages, message) : messages };
}

export function handleError(session: Session, event: EventOf<'error' | 'typed_error'>): Change {
  const { error, timestamp } = event;
  // The title "Network" and the message "timed out" give "Network: timed out". Without a title,
  // the message stands alone.
  const fields =
    typeof error === 'string'
      ? { content: error }
      : {
          content: error.title ? `${error.title}: ${error.message}` : error.message,
          errorCode: error.code,
          errorTitle: error.title,
          errorDetails: error.details,
          errorOriginal: error.originalError,
          errorCanRetry: error.canRetry,
        };
  const message = createMessage({ role: 'error', timestamp, ...fields });
  return { ...IDLE, messages: placeMessage(failOpenCalls(session.messages, 'Error occurred'), message) };
}

/**
 * The status is kept twice, as a line in the list and as `currentStatus`, so whatever ends it has
 * to clear both.
 */
export function handleStatus({ messages }: Session, { message, statusType }: EventOf<'status'>): Change {
  return {
    messages: placeMessage(messages, createMessage({ role: 'status', content: message, statusType })),
    currentStatus: { message, statusType },
  };
}

/** The notice that a compaction has ended takes the place of the line that it runs. */
export function handleInfo({ messages }: Session, event: EventOf<'info'>): Change {
  const { message: content, level: infoLevel, statusType, timestamp } = event;
  const notice = createMessage({ role: 'info', content, infoLevel, statusType, timestamp });
  // `currentStatus` is absent from this result, so a plain notice leaves a running status in
  // place.
  if (!statusType) return { messages: placeMessage(messages, notice) };
  const others = removeMessages(messages, (message) => isStatusLine(message) && message.statusType === 'compacting');
  return { messages: placeMessage(others, notice), currentStatus: undefined };
}

export function handleUsageUpdate({ tokenUsage }: Session, event: EventOf<'usage_update'>): Change {
  const { inputTokens, contextWindow } = event.tokenUsage;
  const sums = tokenUsage ?? { outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 };
  // Only the input tokens and the window are replaced. A window of 0 or undefined falls back to
  // the known one: 0 after 200000 stays 200000.
  return { tokenUsage: { ...sums, inputTokens, contextWindow: contextWindow || tokenUsage?.contextWindow } };
}

export function handleAuthCompleted(session: Session, event: EventOf<'auth_completed'>): Change {
  const { success, cancelled, error } = event;
  // `success` is checked first, so it outweighs `cancelled`; with neither, the request has failed.
  const authStatus = success ? 'completed' : cancelled ? 'cancelled' : 'failed';
  return changeAuthRequest(session, event, { authStatus, authError: error });
}

/** A request that has ended stays as it is. */
export function changeAuthRequest(
  { messages }: Session,
  { requestId }: { requestId: string },
  change: Partial<Message>,
): Change {
  const isWaiting = ({ authRequestId, authStatus }: Message) => authRequestId === requestId && authStatus === 'pending';
  return { messages: changeMessages(messages, isWaiting, () => change) };
}

/** Nothing of a turn that has ended goes on running. What was sent into the background does. */
function closeTurn(messages: Message[]): Message[] {
  // Only the exact status "executing" becomes "completed", which leaves any other status alone. A
  // streaming message takes the first branch, so its `toolStatus` is not touched.
  return changeMessages(
    removeMessages(messages, isStatusLine),
    ({ isStreaming, toolStatus }) => isStreaming === true || toolStatus === 'executing',
    ({ isStreaming }) => (isStreaming ? { isStreaming: false, isPending: false } : { toolStatus: 'completed' }),
  );
}

function isStatusLine({ role }: Message): boolean {
  return role === 'status';
}
