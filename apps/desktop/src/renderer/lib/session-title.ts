import type { Message } from '@zorva-agent/core';

/** A whole session, or its entry in the session list, which has no messages. */
export interface SessionLike {
  name?: string;
  preview?: string;
  messages?: readonly Pick<Message, 'role' | 'content'>[];
}

const MAX_LENGTH = 50;

/** The title that is shown for a session: its name, or the start of its first message. */
export function getSessionTitle({ name, preview, messages }: SessionLike): string {
  if (name) return name;
  const firstMessage = messages?.find((message) => message.role === 'user');
  const text = sanitizePreview(firstMessage?.content) || sanitizePreview(preview);
  if (text.length <= MAX_LENGTH) return text || 'New chat';
  // Removes half an emoji at the end of the cut text, because it would be shown as a broken character.
  return `${text.slice(0, MAX_LENGTH).replace(/[\ud800-\udbff]$/, '')}…`;
}

function sanitizePreview(text = ''): string {
  const request = text.replace(/<edit_request>[\s\S]*?<\/edit_request>/g, '');
  // Removes tags only up to the last ">". In a long text with many "<" and no ">", the search for tags would take
  // seconds.
  const end = request.lastIndexOf('>') + 1;
  return (request.slice(0, end).replace(/<[^>]+>/g, '') + request.slice(end)).replace(/\s+/g, ' ').trim();
}
