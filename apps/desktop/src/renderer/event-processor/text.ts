import type { Message, Session } from '../../shared/types.ts';
import { type Change, createMessage, type EventOf, placeMessage } from './messages.ts';

/** A new `turnId` replaces the text so far, because that one has broken off. */
export function handleTextDelta({ messages }: Session, { delta, turnId }: EventOf<'text_delta'>): Change {
  const index = messages.findLastIndex(({ isStreaming }) => isStreaming);
  const streaming = messages[index];
  if (streaming) {
    const content = streaming.turnId === turnId ? streaming.content + delta : delta;
    return { messages: messages.with(index, { ...streaming, turnId, content }) };
  }
  const message = createMessage({
    role: 'assistant',
    content: delta,
    isStreaming: true,
    isPending: true,
    turnId,
    timestamp: endOfAnswer(messages),
  });
  return { messages: placeMessage(messages, message), lastMessageRole: 'assistant' };
}

/** The whole text takes the place of its pieces. A message that is finished is never overwritten. */
export function handleTextComplete({ messages }: Session, event: EventOf<'text_complete'>): Change {
  const { text: content, isIntermediate, turnId, parentToolUseId } = event;
  const streaming = messages.findLast(({ isStreaming }) => isStreaming);
  const timestamp = event.timestamp ?? streaming?.timestamp;
  const whole = createMessage({ role: 'assistant', content, isIntermediate, turnId, parentToolUseId, timestamp });
  const message = { ...whole, id: streaming?.id ?? whole.id, isStreaming: false, isPending: false };
  return {
    messages: placeMessage(messages, message, streaming),
    lastMessageRole: 'assistant',
    ...(!isIntermediate && { lastMessageAt: Date.now() }),
  };
}

/** A time behind all that was said, and before what still waits for its turn. */
function endOfAnswer(messages: readonly Message[]): number {
  const waiting = messages.findIndex(({ isQueued }) => isQueued);
  return messages[waiting - 1]?.timestamp ?? Math.max(Date.now(), messages.at(-1)?.timestamp ?? 0);
}
