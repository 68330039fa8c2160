import { generateMessageId, type Message } from '../../shared/types.ts';

/**
 * Creates a message for the end of the conversation. It exists only in this page, at least until the main process has
 * confirmed it.
 */
export function createMessage(messages: readonly Message[], fields: Omit<Message, 'id' | 'timestamp'>): Message {
  // The last message may come from a computer whose clock is ahead.
  const timestamp = Math.max(Date.now(), messages.at(-1)?.timestamp ?? 0);
  return { id: generateMessageId(), timestamp, ...fields };
}

/**
 * Adds a message, or replaces its earlier version, which may have had the id `formerId`. Messages are sorted by time,
 * as in the main process. For example, the last part of an interrupted answer is placed above the message that has
 * interrupted it.
 */
export function placeMessage(messages: readonly Message[], message: Message, formerId?: string): Message[] {
  const index = messages.findLastIndex(({ id }) => id === message.id || id === formerId);
  if (messages[index]?.timestamp === message.timestamp) return messages.with(index, message);
  const others = index < 0 ? messages : messages.toSpliced(index, 1);
  return others.toSpliced(others.findLastIndex(({ timestamp }) => timestamp <= message.timestamp) + 1, 0, message);
}

/**
 * Removes the error mark of a call whose output was too long. The runtime saves such an output to a file, but reports
 * an error.
 */
export function excuseLongOutput(message: Message): Message {
  const isSaved = message.isError && /Output has been saved to|Full output saved to/.test(message.toolResult ?? '');
  return isSaved ? { ...message, isError: false, errorCode: 'response_too_large' } : message;
}
