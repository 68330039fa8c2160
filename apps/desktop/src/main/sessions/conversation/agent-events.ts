import {
  INTERRUPTION,
  type AgentEvent,
  type ContextUsage,
  type ErrorCode,
  type Message,
  type TypedError,
} from '@zorva-agent/core';
import { markCompactionComplete } from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import type { EventContent } from '../../../shared/session-events.ts';
import { addStreamedText, addToAnswer, hasAnswer, sendStreamedText } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { createMessage, type NewMessage } from '../session/messages.ts';
import type { RunningTurn } from '../session/running-turn.ts';
import { isSaveWaiting, persistSession } from '../storage/persistence.ts';
import { endInBackground, leaveInBackground } from './background-calls.ts';
import { addTurnUsage, updateContextUsage } from './token-usage.ts';
import { finishOpenTools, finishTool, noteOutput, noteProgress, startTool } from './tool-events.ts';

const log = createLogger('session');

/**
 * After these errors, the message is sent a second time, because the token can be renewed, or the user may have
 * corrected the key.
 */
const SIGN_IN_ERRORS: readonly ErrorCode[] = ['invalid_api_key', 'expired_oauth_token'];

/**
 * Applies an event of the agent to the conversation, and tells the windows. The first sign-in error of a turn is not
 * shown but returned, because the caller then renews the credentials and sends the message again.
 */
export function applyAgentEvent(session: ManagedSession, turn: RunningTurn, event: AgentEvent): TypedError | undefined {
  if (session.turn !== turn || session.isDeleted) return undefined;
  switch (event.type) {
    case 'text_delta':
      addStreamedText(session, event);
      // A long answer may take minutes, so it is saved in between. A save that already waits will include this text.
      if (!isSaveWaiting(session)) persistSession(session);
      return undefined;
    case 'text_complete':
      addText(session, event);
      break;
    case 'tool_start':
      startTool(session, event);
      break;
    case 'tool_result':
      finishTool(session, event);
      break;
    case 'status':
      session.tell(event);
      break;
    case 'info':
      addNotice(session, event);
      break;
    case 'error':
      if (!isAbort(turn, event.message)) addError(session, event.message);
      break;
    case 'typed_error':
      if (isAbort(turn, event.error.message || event.error.title)) break;
      log.error('The agent failed:', event.error);
      if (SIGN_IN_ERRORS.includes(event.error.code) && !turn.authRetryAttempted && !turn.stopRequested)
        return event.error;
      addTypedError(session, event.error);
      break;
    case 'shell_backgrounded':
    case 'task_backgrounded':
      leaveInBackground(session, event);
      break;
    case 'task_progress':
      noteProgress(session, event);
      break;
    case 'task_output':
      noteOutput(session, event);
      return undefined; // The output is saved with the next change, because a command may print many lines a second.
    case 'task_ended':
      void endInBackground(session, event);
      break;
    case 'source_activated':
      // Sends the text that the user wrote, because the text in the event also contains notes for the agent.
      session.tell({ ...event, originalMessage: turn.outgoing.text });
      break;
    case 'usage_update':
      updateContextUsage(session, event.usage);
      sendContextUsage(session, event.usage);
      break;
    case 'complete':
      if (event.usage) addTurnUsage(session, event.usage);
  }
  persistSession(session);
  return undefined;
}

function addText(session: ManagedSession, event: Extract<AgentEvent, { type: 'text_complete' }>): Message {
  const { type, text, isIntermediate, turnId, parentToolUseId } = event;
  sendStreamedText(session);
  const place = { isIntermediate, turnId, parentToolUseId };
  // A sub-agent's text arrives as a whole, perhaps while the main agent's text is still streaming.
  const streamed = parentToolUseId ? undefined : session.streamed;
  if (streamed) session.streamed = undefined;
  const { id, isReasoning } = streamed?.message ?? {};
  const message = addToAnswer(session, { id, role: 'assistant', content: text, isReasoning, ...place });
  if (!isIntermediate) {
    session.lastMessageRole = 'assistant';
    session.lastFinalMessageId = message.id;
  }
  session.tell({ type, text, ...place }, message);
  return message;
}

/**
 * Ends a streaming text that has broken off. The part that the user has seen stays in the conversation, and the next
 * message quotes it, because the runtime has dropped it. The model's reasoning is not quoted.
 */
export function keepStreamedText(session: ManagedSession): void {
  sendStreamedText(session);
  const { content: text, turnId, isIntermediate } = session.streamed?.message ?? {};
  if (!text) return;
  const message = addText(session, { type: 'text_complete', text, turnId, isIntermediate });
  message.isUnseen = !isIntermediate || undefined;
}

/** Tells the windows that the answer was interrupted. If `isSilent`, no notice is added to the conversation. */
export function interruptAnswer(session: ManagedSession, isSilent = false): void {
  sendStreamedText(session);
  const fields = { role: 'info', content: INTERRUPTION } as const;
  const message = isSilent ? undefined : createMessage(fields, session.messages.at(-1));
  if (message) session.messages.push(message);
  session.tell({ type: 'interrupted', message });
  finishOpenTools(session);
}

/** Ends an answer that the user's next message has interrupted with the same notice as after a stop. */
export function noteOvertaken(session: ManagedSession): void {
  if (!hasAnswer(session)) return;
  const notice = addToAnswer(session, { role: 'info', content: INTERRUPTION });
  session.tell({ type: 'info', message: INTERRUPTION }, notice);
}

/** Shows a notice in the windows. Only the notice of a compaction is stored. */
function addNotice(session: ManagedSession, event: Extract<AgentEvent, { type: 'info' }>): void {
  const { message: content, statusType } = event;
  if (!statusType) return session.tell(event, createMessage({ role: 'info', content }, session.messages.at(-1)));
  const notice = addToAnswer(session, { role: 'info', content, statusType });
  // Stores that the compaction is complete, because an accepted plan may be waiting for it.
  markCompactionComplete(session.workspace.rootPath, session.id).catch((error: unknown) =>
    log.error(`Cannot note the compaction of session ${session.id}:`, error),
  );
  if (session.tokenUsage) sendContextUsage(session, session.tokenUsage);
  session.tell(event, notice);
}

function sendContextUsage(session: ManagedSession, { inputTokens, contextWindow }: ContextUsage): void {
  session.tell({ type: 'usage_update', tokenUsage: { inputTokens, contextWindow } });
}

export function addError(session: ManagedSession, error: string): void {
  addFailure(session, { type: 'error', error }, { content: error });
}

function addTypedError(session: ManagedSession, failure: TypedError): void {
  const { code, title, message, actions, canRetry, details, originalError } = failure;
  const error = { code, title, message, actions, canRetry, details, originalError };
  addFailure(
    session,
    { type: 'typed_error', error },
    {
      content: [title, message].filter(Boolean).join(': ') || 'An error occurred',
      errorCode: code,
      errorTitle: title,
      errorDetails: details,
      errorOriginal: originalError,
      errorCanRetry: canRetry,
    },
  );
}

/** Adds an error to the conversation, and marks the tool calls that have no result yet as failed. */
export function addFailure(
  session: ManagedSession,
  event: Extract<EventContent, { type: 'error' | 'typed_error' }>,
  fields: Omit<NewMessage, 'role'>,
): void {
  keepStreamedText(session);
  session.tell(event, addToAnswer(session, { role: 'error', ...fields }));
  finishOpenTools(session, 'Error occurred');
}

/** Whether the error only says that the turn was stopped, which is expected while a turn is ending. */
function isAbort({ isEnding }: RunningTurn, text: string): boolean {
  return isEnding && /aborted|AbortError/.test(text);
}
