/*
 * Finds the last finished reply in a list of messages and turns the last turn into a short
 * notification text. A pending sign-in comes first, then the last complete answer or plan, then
 * the last error. A fixed text is used if none of them leaves anything to show.
 */
import type { Message } from '@zorva-agent/core';
import { stripMarkdown } from '@zorva-agent/core/utils';

/** Returns the last answer or plan that is complete. */
export function findLastFinalMessage(messages: readonly Message[]): Message | undefined {
  return messages.findLast(
    ({ role, isIntermediate, isStreaming }) =>
      (role === 'assistant' || role === 'plan') && !isIntermediate && !isStreaming,
  );
}

/** Returns the text of the notification for a session's last turn. */
export function describeLastTurn(messages: readonly Message[]): string {
  // Without a user message findLastIndex returns -1, so the slice starts at 0 and the whole list
  // counts as the turn. With the last user message at index 4 it starts at 5, which keeps answers
  // to earlier questions out of the notification.
  const ofTurn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const signIn = ofTurn.findLast(({ authStatus }) => authStatus === 'pending');
  if (signIn) return `${signIn.authSourceName} の認証を待っています。`;
  const told = findLastFinalMessage(ofTurn) ?? ofTurn.findLast(({ role }) => role === 'error');
  // The operator is || and not ??, because a message that consists only of emoji or spaces leaves
  // an empty preview, which must also lead to the fixed text.
  return previewOf(told?.content ?? '') || 'Tolvan Agents: 新しいメッセージがあります';
}

function previewOf(markdown: string): string {
  // The first cut limits the work on a long answer. The cut to 100 comes last, so that removed
  // markup, emoji and repeated spaces do not use up the length. Line breaks count as whitespace
  // too, so the result is a single line.
  return stripMarkdown(markdown.slice(0, 200))
    .replace(/[\p{Emoji_Presentation}\p{Extended_Pictographic}]/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 100);
}
