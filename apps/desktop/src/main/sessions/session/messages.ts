import { generateMessageId, type Message, type StoredMessage } from '@zorva-agent/core';

let lastTimestamp = 0;

/** Returns the time for a new message. Each is later than the one before, even if the system clock is set back. */
function nextTimestamp(): number {
  lastTimestamp = Math.max(Date.now(), lastTimestamp + 1);
  return lastTimestamp;
}

export type NewMessage = Omit<Message, 'id' | 'timestamp'> & Partial<Pick<Message, 'id'>>;

/** Creates a message with the current time, and with a new id if none is given. */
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

/** Whether the message was read from the session's file. False for a message that this process has created. */
export function isFromFile(message: Message): boolean {
  return readMessages.has(message);
}
