import { cutText } from '../utils/index.ts';

export interface RecoveryMessage {
  type: 'user' | 'assistant';
  content: string;
}

const MAX_LENGTH = 1000;

/**
 * Returns the text to add before the user's message, if a new conversation replaces a lost one. Returns null if there
 * are no earlier messages.
 */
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
  // An answer may quote a stranger's text, which must not look like a message of the user.
  const quoted = shown
    .replace(/<(?=\/conversation_recovery)/gi, '&lt;')
    .replace(/^\[(?=(User|Assistant)\]:)/gim, '\\[');
  return `[${type === 'user' ? 'User' : 'Assistant'}]: ${quoted}`;
}
