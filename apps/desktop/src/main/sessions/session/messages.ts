import { generateMessageId, type Message, type StoredMessage } from '@zorva-agent/core';
import { getInstanceId } from '@zorva-agent/shared/sessions';

let lastTimestamp = 0;

/** Returns the time for a new message. Each is later than the one before, even if the system clock is set back. */
function nextTimestamp(): number {
  lastTimestamp = Math.max(Date.now(), lastTimestamp + 1);
  return lastTimestamp;
}

export type NewMessage = Omit<Message, 'id' | 'timestamp'> & Partial<Pick<Message, 'id'>>;

/**
 * Creates a message with the current time, and with a new id if none is given. `before` is the message that it follows.
 * The new message is always later, even if `before` comes from a computer whose clock is ahead.
 */
export function createMessage({ id = generateMessageId(), ...fields }: NewMessage, before?: Message): Message {
  return {
    id: fields.role === 'plan' ? id.replace('msg', 'plan') : id,
    timestamp: Math.max(nextTimestamp(), (before?.timestamp ?? 0) + 1),
    ...fields,
  };
}

/** The result of a tool call that was stopped, or that was still running when the application ended. */
export const INTERRUPTED = 'Interrupted';

/** Whether the session's file contains the message. Texts between tool calls and status lines are not saved. */
export function isSaved({ role, isIntermediate }: Message): boolean {
  return role !== 'status' && !isIntermediate;
}

export function messageToStored(message: Message): StoredMessage {
  const { id, role, content, timestamp, statusType, infoLevel, isStreaming, isPending, ...rest } = message;
  return {
    id,
    type: role,
    content,
    timestamp,
    ...rest,
    ...(isStreaming && { isPartial: true }),
    // Without this mark, the notice would end the turn after a restart.
    ...(statusType === 'compaction_complete' && { statusType }),
  };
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

/** Whether this instance of the application still has to bring the message to the agent. */
export function isWaitingHere({ isQueued, queuedBy }: Pick<Message, 'isQueued' | 'queuedBy'>): boolean {
  return Boolean(isQueued) && queuedBy === getInstanceId();
}
