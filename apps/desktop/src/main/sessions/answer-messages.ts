import { generateMessageId, type Message } from '@zorva-agent/core';
import type { ManagedSession, OutgoingMessage } from './managed-session.ts';
import { createMessage } from './messages.ts';
import type { SessionRegistry } from './session-registry.ts';

/** Adds to the answer of the running turn. Messages that do not belong to it may stand behind it already. */
export function addToAnswer(
  registry: SessionRegistry,
  session: ManagedSession,
  fields: Omit<Message, 'id' | 'timestamp'>,
): Message {
  const { messages } = session;
  const message = createMessage(registry, fields);
  const end = findEndOfAnswer(session);
  const last = messages[end - 1];
  // Windows show messages in the order of their times, and those of one time as they came.
  if (last && end < messages.length) message.timestamp = last.timestamp;
  messages.splice(end, 0, message);
  return message;
}

export function findMessage({ messages }: ManagedSession, { messageId }: OutgoingMessage): Message | undefined {
  return messages.findLast(({ id }) => id === messageId);
}

/** The conversation as a window has it that has watched: with the text that is streaming. */
export function withStreamedText(session: ManagedSession): Message[] {
  const { messages, streamed } = session;
  if (!streamed) return messages;
  const { text: content, turnId } = streamed;
  const end = findEndOfAnswer(session);
  const timestamp = messages[end - 1]?.timestamp ?? Date.now();
  const flags = { isStreaming: true, isPending: true };
  return messages.toSpliced(end, 0, {
    id: generateMessageId(),
    role: 'assistant',
    content,
    timestamp,
    turnId,
    ...flags,
  });
}

/** Behind it come the user's next message, and the notice that the user has stopped the turn. */
function findEndOfAnswer({ messages, turn }: ManagedSession): number {
  const question = messages.findIndex(({ id }) => id === turn?.outgoing.messageId);
  if (question < 0) return messages.length;
  const end = messages.findIndex(
    ({ role, statusType }, index) => index > question && (role === 'user' || (role === 'info' && !statusType)),
  );
  return end < 0 ? messages.length : end;
}
