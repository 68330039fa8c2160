import { cutText } from '../utils/index.ts';

const EXAMPLES =
  'Examples: "Fix authentication bug", "Add dark mode", "Refactor API layer", "Explain codebase structure"';

/** Asks for a session's title when its first message has been sent. */
export function buildTitlePrompt(message: string): string {
  return [
    'What is the user trying to do? Reply with ONLY a short task description (2-5 words).',
    'Start with a verb. Use plain text only - no markdown.',
    EXAMPLES,
    '',
    `User: ${cutText(message, 500)}`,
    '',
    'Task:',
  ].join('\n');
}

/** Asks for a title that fits what the conversation has come to. */
export function buildRegenerateTitlePrompt(recentUserMessages: string[], lastAssistantResponse: string): string {
  return [
    'Based on these recent messages, what is the current focus of this conversation?',
    'Reply with ONLY a short task description (2-5 words).',
    'Start with a verb. Use plain text only - no markdown.',
    EXAMPLES,
    '',
    'Recent user messages:',
    recentUserMessages.map((message) => cutText(message, 300)).join('\n\n'),
    '',
    'Latest assistant response:',
    cutText(lastAssistantResponse, 500),
    '',
    'Current focus:',
  ].join('\n');
}

/** The model's answer as a title; null when it is none. */
export function validateTitle(answer: string | null): string | null {
  const title = answer?.trim();
  return title && title.length < 100 ? title : null;
}
