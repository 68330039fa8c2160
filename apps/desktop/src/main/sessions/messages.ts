import { generateMessageId, type Message, type StoredMessage } from '@zorva-agent/core';

let lastTimestamp = 0;

/** The time for a message. No two are the same, also when the clock steps back. */
export function nextTimestamp(): number {
  lastTimestamp = Math.max(Date.now(), lastTimestamp + 1);
  return lastTimestamp;
}

/** A message that belongs at the end of a conversation. */
export function createMessage(fields: Omit<Message, 'id' | 'timestamp'>): Message {
  const id = generateMessageId();
  return {
    id: fields.role === 'plan' ? id.replace('msg', 'plan') : id,
    timestamp: nextTimestamp(),
    ...fields,
  };
}

export function messageToStored(message: Message): StoredMessage {
  const { id, role, content, timestamp, statusType, infoLevel, isStreaming, isPending, ...rest } = message;
  return { id, type: role, content, timestamp, ...rest };
}

export function storedToMessage({ type, timestamp = Date.now(), ...rest }: StoredMessage): Message {
  return { ...rest, role: type, timestamp };
}
