/*
 * Builds short conversations about editing the configuration, one for each state: just asked,
 * being processed, completed, continued over several messages, and failed. The speaker follows
 * from a text's position, so the texts have to alternate, beginning with the user.
 */
import type { Message } from '@zorva-agent/core';
import { secondsAgo } from './activities.ts';

/** Returns a conversation. The first text is the user's, the second the assistant's, and so on. */
function conversation(...texts: string[]): Message[] {
  // Ids restart at msg-1 in each conversation, so they are unique just within one. All messages
  // have the same timestamp, so their order lies in the array and cannot be recovered by sorting
  // on time.
  return texts.map((content, index) => ({
    id: `msg-${index + 1}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    content,
    timestamp: secondsAgo(0),
  }));
}

const ADD_STATUS = 'Add a "Blocked" status with orange color';

export const userMessageOnly = conversation(ADD_STATUS);

/**
 * The flags go on a copy of the assistant's message, and the user's message passes through
 * unchanged.
 */
export const processingMessages = conversation(
  ADD_STATUS,
  'I\'ll add a "Blocked" status to your statuses configuration...',
).map((message) =>
  message.role === 'assistant' ? { ...message, isIntermediate: true, isReasoning: true, isPending: true } : message,
);

export const completedMessages = conversation(
  'Add a "Bug" label with red color',
  'Added the **Bug** label with red color to your labels configuration.\n\nThe label is now available in the # menu and will appear as a red circle badge on sessions.',
);

export const conversationMessages = conversation(
  'Add a "Blocked" status',
  'I\'ve added a "Blocked" status to your configuration. What color would you like for it?',
  'Make it orange',
  'Updated the **Blocked** status with orange color. It will now appear in your status menu with an orange indicator.',
);

/**
 * The failure is told in an ordinary assistant message; no field marks it as an error.
 */
export const errorMessages = conversation(
  'Add a label called "bug"',
  'I attempted to add the label, but encountered an error:\n\n**Label ID "bug" already exists**\n\nWould you like me to use a different ID like "bug-report" instead?',
);
