import { generateMessageId, type Message, type StoredMessage } from '@zorva-agent/core';
import type { SessionRegistry } from './session-registry.ts';

/** A message that belongs at the end of a conversation. */
export function createMessage(registry: SessionRegistry, fields: Omit<Message, 'id' | 'timestamp'>): Message {
  const id = generateMessageId();
  return {
    id: fields.role === 'plan' ? id.replace('msg', 'plan') : id,
    timestamp: registry.monotonic(),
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
