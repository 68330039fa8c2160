import type { Message } from '@zorva-agent/core';

/** A session's record or its entry in the list, which has no messages. */
export interface SessionLike {
  name?: string;
  preview?: string;
  messages?: readonly Pick<Message, 'role' | 'content'>[];
}

const MAX_LENGTH = 50;

/** The one title under which a session is shown: its name, else how it began. */
export function getSessionTitle({ name, preview, messages }: SessionLike): string {
  if (name) return name;
  const firstMessage = messages?.find((message) => message.role === 'user');
  const text = sanitizePreview(firstMessage?.content) || sanitizePreview(preview);
  if (text.length <= MAX_LENGTH) return text || 'New chat';
  // Half an emoji would be drawn as a broken letter.
  return `${text.slice(0, MAX_LENGTH).replace(/[\ud800-\udbff]$/, '')}…`;
}

function sanitizePreview(text = ''): string {
  const request = text.replace(/<edit_request>[\s\S]*?<\/edit_request>/g, '');
  // Behind the last ">" no tag can end, and looking for one from every "<" of a long paste would take seconds.
  const end = request.lastIndexOf('>') + 1;
  return (request.slice(0, end).replace(/<[^>]+>/g, '') + request.slice(end)).replace(/\s+/g, ' ').trim();
}
