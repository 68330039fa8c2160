import { generateMessageId, type Message } from '../../shared/types.ts';

/** A message that only this page shows. */
export function createMessage(fields: Omit<Message, 'id' | 'timestamp'>): Message {
  return { id: generateMessageId(), timestamp: Date.now(), ...fields };
}

/**
 * Puts a message where its time says, in place of its earlier version, which may have had another id. That is the order in
 * which the main process stores them: the end of an answer stands before the message that has cut it short.
 */
export function placeMessage(messages: readonly Message[], message: Message, formerId?: string): Message[] {
  const index = messages.findLastIndex(({ id }) => id === message.id || id === formerId);
  if (messages[index]?.timestamp === message.timestamp) return messages.with(index, message);
  const others = index < 0 ? messages : messages.toSpliced(index, 1);
  return others.toSpliced(others.findLastIndex(({ timestamp }) => timestamp <= message.timestamp) + 1, 0, message);
}

/** The runtime saves an output that is too long to a file, and reports that as a failure. */
export function excuseLongOutput(message: Message): Message {
  const isSaved = message.isError && /Output has been saved to|Full output saved to/.test(message.toolResult ?? '');
  return isSaved ? { ...message, isError: false, errorCode: 'response_too_large' } : message;
}

/** The last answer or plan that is whole. */
export function findLastFinalMessage(messages: readonly Message[]): Message | undefined {
  return messages.findLast(
    ({ role, isIntermediate, isStreaming }) =>
      (role === 'assistant' || role === 'plan') && !isIntermediate && !isStreaming,
  );
}
