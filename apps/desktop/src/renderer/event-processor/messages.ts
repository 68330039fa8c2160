import { generateMessageId, type Message, type Session, type SessionEvent } from '../../shared/types.ts';

export type EventOf<Type extends SessionEvent['type']> = Extract<SessionEvent, { type: Type }>;

/** What an event changes of a session. */
export type Change = Partial<Session>;

/** Its id is the page's own: the main process stores the message under another. */
export function createMessage({ timestamp = Date.now(), ...fields }: NewMessage): Message {
  return { id: generateMessageId(), timestamp, ...fields };
}

type NewMessage = Omit<Message, 'id' | 'timestamp'> & { timestamp?: number };

/**
 * Puts a message where its time says, in place of the one that it was. That is the order in which the main process
 * stores them: the end of an answer stands before the message that has cut it short.
 */
export function placeMessage(messages: readonly Message[], message: Message, replaced?: Message): Message[] {
  const others = replaced ? messages.filter((other) => other !== replaced) : messages;
  return others.toSpliced(others.findLastIndex(({ timestamp }) => timestamp <= message.timestamp) + 1, 0, message);
}

/** The same list when no message fits, and the same objects for those that do not. */
export function changeMessages(
  messages: Message[],
  fits: (message: Message) => boolean,
  change: (message: Message) => Partial<Message>,
): Message[] {
  if (messages.findLastIndex(fits) < 0) return messages;
  return messages.map((message) => (fits(message) ? { ...message, ...change(message) } : message));
}

export function removeMessages(messages: Message[], fits: (message: Message) => boolean): Message[] {
  return messages.some(fits) ? messages.filter((message) => !fits(message)) : messages;
}

/** The last answer or plan that is whole. */
export function findLastFinalMessage(messages: readonly Message[]): Message | undefined {
  return messages.findLast(
    ({ role, isIntermediate, isStreaming }) =>
      (role === 'assistant' || role === 'plan') && !isIntermediate && !isStreaming,
  );
}
