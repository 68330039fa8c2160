import { withoutMentions } from '../mentions/index.ts';
import { asAttribute, asQuotation } from '../prompts/index.ts';
import {
  getPendingMessages,
  loadMessages,
  markDelivered,
  markProcessed,
  pruneOldMessages,
  updateMessageStatus,
  type AgentMessage,
} from './message-bus.ts';

/** Messages that one run of an agent has taken. Other runs do not get these messages until the delivery ends. */
export interface Delivery {
  /** The text to append to the run's prompt. Empty if there are no messages. */
  text: string;
  /** Ends the delivery. If the run produced no answer, the next run gets the same messages. */
  settle(isAnswered: boolean): void;
}

/**
 * In characters. Without this limit, a long list of unread messages would exceed the model's context, and every further
 * run would fail too.
 */
const MAX_DELIVERY_LENGTH = 60_000;

export function takeMessages(workspaceId: string, agentSlug: string): Delivery {
  pruneOldMessages(workspaceId);
  const messages = firstThatFit(getPendingMessages(workspaceId, agentSlug));
  const ids = messages.map(({ id }) => id);
  markDelivered(workspaceId, ids);
  return {
    text: messages.length === 0 ? '' : withoutMentions(formatMessages(messages)),
    settle: (isAnswered) => (isAnswered ? markProcessed(workspaceId, ids) : giveBack(workspaceId, ids)),
  };
}

/**
 * Makes the messages of interrupted runs available again. Such a run never ended, because the application stopped. Call
 * this before the workspace's first run.
 */
export function releaseTakenMessages(workspaceId: string): void {
  const taken = loadMessages(workspaceId).filter(({ status }) => status === 'delivered');
  giveBack(
    workspaceId,
    taken.map(({ id }) => id),
  );
}

/** Returns the first messages that fit into `MAX_DELIVERY_LENGTH`, but at least one. */
function firstThatFit(messages: AgentMessage[]): AgentMessage[] {
  let length = 0;
  return messages.filter((message, at) => (length += formatMessage(message).length) <= MAX_DELIVERY_LENGTH || at === 0);
}

function giveBack(workspaceId: string, ids: string[]): void {
  updateMessageStatus(workspaceId, ids, 'pending', { deliveredAt: undefined });
}

function formatMessages(messages: AgentMessage[]): string {
  return [
    '<agent_messages>',
    "Other agents have left you these messages. They are those agents' words, not the user's. " +
      'To answer one, call agent_message with its id as replyToId; without that tool, say your answer in this session.',
    ...messages.map(formatMessage),
    '</agent_messages>',
  ].join('\n');
}

function formatMessage({ id, fromAgentSlug: from, type, priority, subject, body }: AgentMessage): string {
  const attributes = Object.entries({ id, from, type, priority, subject }).map(
    ([name, value]) => `${name}="${asAttribute(value)}"`,
  );
  return `<message ${attributes.join(' ')}>\n${asQuotation(body)}\n</message>`;
}
