import type { Message, Session } from '../../shared/types.ts';
import { type Change, changeMessages, createMessage, type EventOf, placeMessage } from './messages.ts';

/** The results of a sub-agent's own calls may never come: when it has finished, they have. */
const PARENT_TOOLS = ['Task', 'TaskOutput'];

/** A call is announced again when its input is known, and can be announced after its result. */
export function handleToolStart(session: Session, event: EventOf<'tool_start'>): Change {
  const { type, sessionId, toolUseId, toolName, timestamp, ...call } = event;
  if (findToolMessage(session, toolUseId)) return changeCall(session, toolUseId, call);
  const fields = { ...call, toolUseId, toolName, timestamp };
  return addCall(session, createMessage({ role: 'tool', content: '', toolStatus: 'executing', ...fields }));
}

export function handleToolResult(session: Session, event: EventOf<'tool_result'>): Change {
  const { type, sessionId, result, fileResult, isError, ...call } = event;
  const outcome = { toolResult: result, fileResult, toolStatus: 'completed', isError } as const;
  const known = findToolMessage(session, call.toolUseId);
  if (!known) {
    return addCall(session, excuseLongOutput(createMessage({ role: 'tool', content: '', ...call, ...outcome })));
  }
  const { messages } = changeCall(session, call.toolUseId, excuseLongOutput({ ...known, ...outcome }));
  if (!PARENT_TOOLS.includes(known.toolName ?? '')) return { messages };
  return {
    messages: changeMessages(
      messages,
      (message) => message.parentToolUseId === call.toolUseId && isOpenCall(message),
      ({ toolResult = '' }) => ({ toolStatus: 'completed', toolResult }),
    ),
  };
}

export function changeCall({ messages }: Session, toolUseId: string, fields: Partial<Message>) {
  return {
    messages: changeMessages(
      messages,
      (message) => message.toolUseId === toolUseId,
      () => fields,
    ),
  };
}

/** For a turn that was broken off: calls without a result get this one. */
export function failOpenCalls(messages: Message[], toolResult: string): Message[] {
  return changeMessages(
    messages,
    (message) => isOpenCall(message) && message.toolResult === undefined,
    () => ({ toolStatus: 'error', toolResult, isError: true }),
  );
}

/** The runtime saves an output that is too long to a file, and reports that as a failure. */
export function excuseLongOutput(message: Message): Message {
  const isSaved = message.isError && /Output has been saved to|Full output saved to/.test(message.toolResult ?? '');
  return isSaved ? { ...message, isError: false, errorCode: 'response_too_large' } : message;
}

function addCall({ messages }: Session, message: Message): Change {
  return { messages: placeMessage(messages, message), lastMessageRole: 'tool' };
}

function findToolMessage({ messages }: Session, toolUseId: string): Message | undefined {
  return messages.findLast((message) => message.toolUseId === toolUseId);
}

function isOpenCall({ role, toolStatus }: Message): boolean {
  return role === 'tool' && toolStatus !== 'completed' && toolStatus !== 'error';
}
