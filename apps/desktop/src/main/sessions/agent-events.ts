/*
 * Takes the events that an agent reports during a turn, changes the session's messages or usage
 * figures to match, tells the windows and has the session persisted. Answer text is first queued
 * as deltas; the complete text then becomes a message, and if an error comes before it, the part
 * in `session.streamed` is kept as one. A sign-in error may instead go back to the caller, before
 * anything of it is stored or shown.
 */
import type { AgentEvent, ContextUsage, ErrorCode, TypedError } from '@zorva-agent/core';
import { markCompactionComplete } from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { addToAnswer } from './answer-messages.ts';
import { endInBackground, leaveInBackground, noteOutput } from './background-calls.ts';
import type { ManagedSession, Turn } from './managed-session.ts';
import { persistSession } from './persistence.ts';
import type { SessionRegistry } from './session-registry.ts';
import { addTurnUsage, updateContextUsage } from './token-usage.ts';
import { finishTool, noteProgress, startTool } from './tool-events.ts';

const log = createLogger('session');

/** New credentials may be there for these: a subscription's token is renewed, a key is corrected in the settings. */
const SIGN_IN_ERRORS: readonly ErrorCode[] = ['invalid_api_key', 'expired_oauth_token'];

/**
 * Brings what the agent reports into the conversation and to the windows. Answers the error for which the message is to
 * be sent once more, with fresh credentials: of that one, nothing is kept or shown.
 */
export function applyAgentEvent(
  registry: SessionRegistry,
  session: ManagedSession,
  turn: Turn,
  event: AgentEvent,
): TypedError | undefined {
  // An event of a former turn would otherwise land in the answer of the current one, and an event
  // for a deleted session would have it saved again. Turns are compared by identity, so the caller
  // has to pass the very object that is in `session.turn`.
  if (session.turn !== turn || session.isDeleted) return undefined;
  switch (event.type) {
    case 'text_delta':
      registry.queueDelta(session, event.text, event.turnId);
      persistSession(session); // A long answer may take minutes.
      break;
    case 'text_complete':
      addText(registry, session, event);
      break;
    case 'tool_start':
      startTool(registry, session, event);
      break;
    case 'tool_result':
      finishTool(registry, session, event);
      break;
    case 'status': {
      const { message } = event;
      // Only the wording tells a compaction from other statuses: "Compacting context" gives
      // `compacting`, and a text without that word, with its capital, gives no type.
      const statusType = message.includes('Compacting') ? 'compacting' : undefined;
      registry.sendEvent(session, { type: 'status', message, statusType });
      break;
    }
    case 'info':
      addNotice(registry, session, event.message);
      break;
    case 'error':
      if (!isAbort(turn, event.message)) addError(registry, session, event.message);
      break;
    case 'typed_error':
      // The title is looked at only if the message is empty. Leaving by `break` skips the log as
      // well as the message in the conversation.
      if (isAbort(turn, event.error.message || event.error.title)) break;
      log.error('The agent failed:', event.error);
      // The error is handed back only if no retry was made in this turn and no stop was requested.
      // Otherwise it is shown like other errors, so a key that stays wrong cannot have the message
      // sent again and again. The flag is only read here, not set.
      if (SIGN_IN_ERRORS.includes(event.error.code) && !turn.authRetryAttempted && !turn.stopRequested)
        return event.error;
      addTypedError(registry, session, event.error);
      break;
    case 'shell_backgrounded':
    case 'task_backgrounded':
      leaveInBackground(registry, session, event);
      break;
    case 'task_progress':
      noteProgress(registry, session, event);
      break;
    case 'task_output':
      noteOutput(session, event.toolUseId, event.output);
      break;
    case 'task_ended':
      // Nothing waits for this to finish, so the code below must not count on its result.
      void endInBackground(registry, session, event.toolUseId, event.isError);
      break;
    case 'source_activated':
      // As the user has written it: the agent may have got more.
      registry.sendEvent(session, { ...event, originalMessage: turn.outgoing.text });
      break;
    case 'usage_update':
      updateContextUsage(session, event.usage);
      sendContextUsage(registry, session, event.usage);
      break;
    case 'complete':
      // A `complete` event without usage changes no figures, but the session is still persisted
      // below. The turn itself is not ended here.
      if (event.usage) addTurnUsage(session, event.usage);
  }
  persistSession(session);
  return undefined;
}

function addText(
  registry: SessionRegistry,
  session: ManagedSession,
  event: Extract<AgentEvent, { type: 'text_complete' }>,
): void {
  const { type, text, isIntermediate, turnId, parentToolUseId } = event;
  // Queued pieces have to go out before the complete text, or a window could get a piece after the
  // end. Clearing `streamed` afterwards keeps `keepStreamedText` from adding the same text a
  // second time when an error follows.
  registry.flushDelta(session);
  session.streamed = undefined;
  const message = addToAnswer(registry, session, {
    role: 'assistant',
    content: text,
    isIntermediate,
    turnId,
    parentToolUseId,
  });
  // An intermediate text is stored too, but `lastFinalMessageId` goes on pointing to the last real
  // answer.
  if (!isIntermediate) {
    session.lastMessageRole = 'assistant';
    session.lastFinalMessageId = message.id;
  }
  const { timestamp } = message;
  registry.sendEvent(session, { type, text, isIntermediate, turnId, parentToolUseId, timestamp });
}

/** For a text that has broken off: what the user has seen of it stays in the conversation. */
export function keepStreamedText(registry: SessionRegistry, session: ManagedSession): void {
  registry.flushDelta(session);
  // The spread copies the fields before `addText` clears `streamed`. A second call finds nothing
  // there and adds nothing, unless more text has arrived.
  if (session.streamed) addText(registry, session, { type: 'text_complete', ...session.streamed });
}

/** Only the notice that the conversation was compacted stays in it. */
function addNotice(registry: SessionRegistry, session: ManagedSession, message: string): void {
  if (!message.startsWith('Compacted')) {
    // This notice has no stored message whose time it could share, so it gets a time of its own
    // from the registry.
    registry.sendEvent(session, { type: 'info', message, timestamp: registry.monotonic() });
    return;
  }
  const statusType = 'compaction_complete';
  const notice = addToAnswer(registry, session, { role: 'info', content: message, statusType });
  // A plan may wait for this.
  markCompactionComplete(session.workspace.rootPath, session.id).catch((error: unknown) =>
    log.error(`Cannot note the compaction of session ${session.id}:`, error),
  );
  // A session without usage figures has nothing to send here, so its windows only get the notice.
  if (session.tokenUsage) sendContextUsage(registry, session, session.tokenUsage);
  registry.sendEvent(session, { type: 'info', message, statusType, timestamp: notice.timestamp });
}

function sendContextUsage(
  registry: SessionRegistry,
  session: ManagedSession,
  { inputTokens, contextWindow }: ContextUsage,
): void {
  registry.sendEvent(session, { type: 'usage_update', tokenUsage: { inputTokens, contextWindow } });
}

export function addError(registry: SessionRegistry, session: ManagedSession, error: string): void {
  // The broken-off text has to be added before the error, so that the error follows what the user
  // has already read.
  keepStreamedText(registry, session);
  const { timestamp } = addToAnswer(registry, session, { role: 'error', content: error });
  registry.sendEvent(session, { type: 'error', error, timestamp });
}

function addTypedError(registry: SessionRegistry, session: ManagedSession, failure: TypedError): void {
  const { code, title, message, actions, canRetry, details, originalError } = failure;
  keepStreamedText(registry, session);
  // With the title "Rate limit" and the message "Try later", the content is "Rate limit: Try
  // later". If one of them is empty, the other stands alone without the colon.
  const { timestamp } = addToAnswer(registry, session, {
    role: 'error',
    content: [title, message].filter(Boolean).join(': ') || 'An error occurred',
    errorCode: code,
    errorTitle: title,
    errorDetails: details,
    errorOriginal: originalError,
    errorCanRetry: canRetry,
  });
  // The windows also get `actions`, which are not among the fields stored with the message above.
  const error = { code, title, message, actions, canRetry, details, originalError };
  registry.sendEvent(session, { type: 'typed_error', error, timestamp });
}

/** What a stopped turn leaves behind is no failure. */
function isAbort({ isEnding }: Turn, text: string): boolean {
  // `isEnding` may be undefined, and the comparison with true turns that into false. In a turn
  // that is not ending, even "Request was aborted" counts as a failure and is shown.
  return isEnding === true && /aborted|AbortError/.test(text);
}
