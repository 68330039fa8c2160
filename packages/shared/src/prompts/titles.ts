import { cutText } from '../utils/index.ts';

const EXAMPLES =
  'Examples: "Fix authentication bug", "Add dark mode", "Refactor API layer", "Explain codebase structure"';

/** Returns the prompt that asks for a session's title after its first message. */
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

/** Returns the prompt that asks for a new title, based on the latest messages. */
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

/** Returns the model's answer as a title, or null if it is not usable. */
export function validateTitle(answer: string | null): string | null {
  const title = answer?.trim();
  return title && title.length < 100 ? title : null;
}
