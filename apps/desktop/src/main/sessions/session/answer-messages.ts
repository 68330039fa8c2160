import type { AgentEvent, Message } from '@zorva-agent/core';
import type { ManagedSession } from './managed-session.ts';
import { createMessage, type NewMessage } from './messages.ts';
import type { OutgoingMessage } from './running-turn.ts';

/** Streamed text is collected and sent to the windows at this interval. */
const SEND_INTERVAL_MS = 50;

/**
 * Adds a message at the end of the running turn's answer. User messages that wait for the next turn stay after the
 * answer.
 */
export function addToAnswer(session: ManagedSession, fields: NewMessage): Message {
  const message = createForAnswer(session, fields);
  session.messages.splice(findEndOfAnswer(session), 0, message);
  return message;
}

export function findMessage({ messages }: ManagedSession, { messageId }: OutgoingMessage): Message | undefined {
  return messages.findLast(({ id }) => id === messageId);
}

/**
 * Adds text that the agent has just written. If `turnId` differs from that of the earlier text, the earlier text was
 * never finished, and the new text replaces it.
 */
export function addStreamedText(
  session: ManagedSession,
  { text, turnId, isIntermediate }: Extract<AgentEvent, { type: 'text_delta' }>,
): void {
  let { streamed } = session;
  if (!streamed || streamed.message.turnId !== turnId) {
    // The new text gets the message id of the earlier text. The session's file may already contain the earlier text,
    // which is then overwritten and not shown as a second message.
    const id = streamed?.message.id;
    // Only reasoning is known not to be the answer while it is still arriving.
    const state = { isIntermediate, isReasoning: isIntermediate, isStreaming: true, isPending: true };
    const message = createForAnswer(session, { id, role: 'assistant', content: '', turnId, ...state });
    streamed = session.streamed = { message, unsent: '' };
  }
  if (!streamed.unsent) setTimeout(sendStreamedText, SEND_INTERVAL_MS, session);
  streamed.unsent += text;
}

/** Sends the collected text to the windows. Call this before sending an event that must arrive after the text. */
export function sendStreamedText(session: ManagedSession): void {
  const { streamed } = session;
  if (!streamed?.unsent) return;
  const { message, unsent: delta } = streamed;
  const isFirst = message.content === '';
  streamed.message = { ...message, content: message.content + delta };
  streamed.unsent = '';
  session.tell({ type: 'text_delta', delta, turnId: message.turnId }, isFirst ? streamed.message : undefined);
}

/** Returns the conversation, including the part of the streaming text that the windows have received. */
export function withStreamedText(session: ManagedSession): Message[] {
  const { messages, streamed } = session;
  return streamed?.message.content ? messages.toSpliced(findEndOfAnswer(session), 0, streamed.message) : messages;
}

/** Whether the running turn's message has an answer, perhaps an unfinished one. */
export function hasAnswer(session: ManagedSession): boolean {
  return session.messages[findEndOfAnswer(session) - 1]?.id !== session.turn?.outgoing.messageId;
}

function createForAnswer(session: ManagedSession, fields: NewMessage): Message {
  const { messages } = session;
  const end = findEndOfAnswer(session);
  const last = messages[end - 1];
  const message = createMessage(fields, last);
  // The new message gets the time of the message before it. Windows sort messages by time, so they place it directly
  // after that message.
  return last && end < messages.length ? { ...message, timestamp: last.timestamp } : message;
}

/**
 * The answer ends before the user's next message, and before the notice that the user stopped the turn. It continues
 * after a warning, because the windows show everything before a notice as finished.
 */
function findEndOfAnswer({ messages, turn }: ManagedSession): number {
  const question = messages.findIndex(({ id }) => id === turn?.outgoing.messageId);
  if (question < 0) return messages.length;
  const end = messages.findIndex(
    ({ role, statusType, infoLevel }, index) =>
      index > question && (role === 'user' || (role === 'info' && !statusType && infoLevel !== 'warning')),
  );
  return end < 0 ? messages.length : end;
}
