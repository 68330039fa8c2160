import { cutText } from '../utils/index.ts';

export interface RecoveryMessage {
  type: 'user' | 'assistant';
  content: string;
}

const MAX_LENGTH = 1000;

/** What precedes the user's message in a conversation that replaces a lost one; null when there is nothing to tell. */
export function buildRecoveryContext(messages: RecoveryMessage[] = []): string | null {
  if (messages.length === 0) return null;
  return [
    '<conversation_recovery>',
    'This session was interrupted and is being restored. Here is the recent conversation context:',
    '',
    messages.map(formatMessage).join('\n\n'),
    '',
    'Please continue the conversation naturally from where we left off.',
    '</conversation_recovery>',
    '',
    '',
  ].join('\n');
}

function formatMessage({ type, content }: RecoveryMessage): string {
  const shown = content.length > MAX_LENGTH ? `${cutText(content, MAX_LENGTH)}...[truncated]` : content;
  // An answer may quote a stranger, who must not get to speak as the user.
  const quoted = shown
    .replace(/<(?=\/conversation_recovery)/gi, '&lt;')
    .replace(/^\[(?=(User|Assistant)\]:)/gim, '\\[');
  return `[${type === 'user' ? 'User' : 'Assistant'}]: ${quoted}`;
}
