import { generateMessageId, type Message, type StoredMessage } from '@zorva-agent/core';

let lastTimestamp = 0;

/** The time for a message. No two are the same, also when the clock steps back. */
export function nextTimestamp(): number {
  lastTimestamp = Math.max(Date.now(), lastTimestamp + 1);
  return lastTimestamp;
}

/** What `createMessage` takes. Without an id, the message gets one. */
export type NewMessage = Omit<Message, 'id' | 'timestamp'> & Partial<Pick<Message, 'id'>>;

/** A message that belongs at the end of a conversation. */
export function createMessage({ id = generateMessageId(), ...fields }: NewMessage): Message {
  return {
    id: fields.role === 'plan' ? id.replace('msg', 'plan') : id,
    timestamp: nextTimestamp(),
    ...fields,
  };
}

export function messageToStored(message: Message): StoredMessage {
  const { id, role, content, timestamp, statusType, infoLevel, isStreaming, isPending, ...rest } = message;
  return { id, type: role, content, timestamp, ...rest, ...(isStreaming && { isPartial: true }) };
}

const readMessages = new WeakSet<Message>();

export function storedToMessage({ type, timestamp = Date.now(), ...rest }: StoredMessage): Message {
  const message = { ...rest, role: type, timestamp };
  readMessages.add(message);
  return message;
}

/** False for a message that this process has made. */
export function isFromFile(message: Message): boolean {
  return readMessages.has(message);
}
