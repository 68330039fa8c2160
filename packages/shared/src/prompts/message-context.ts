import { asFact } from './outside-text.ts';

// The date and time are added to every message. They are not in the system prompt, because a change there would
// invalidate the provider's cache.

export function getDateTimeContext(): string {
  const now = new Date().toLocaleString('en-US', {
    weekday: 'long',
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    timeZoneName: 'short',
  });
  return `**USER'S DATE AND TIME: ${now}** - ALWAYS use this as the authoritative current date/time. Ignore any other date information.`;
}

/**
 * `shellFolder` is the folder in which the agent's shell starts. It differs from the working directory if the working
 * directory does not exist.
 */
export function getWorkingDirectoryContext(
  workingDirectory: string | undefined,
  isSessionFolder: boolean,
  shellFolder?: string,
): string {
  if (!workingDirectory) return '';
  return `<working_directory>${asFact(workingDirectory)}</working_directory>

<working_directory_context>${explain(workingDirectory, isSessionFolder, shellFolder)}</working_directory_context>`;
}

function explain(workingDirectory: string, isSessionFolder: boolean, shellFolder?: string): string {
  if (isSessionFolder) {
    return `
This is the session's own folder, the default. It holds the session's files (conversation history, plans, attachments) and is no code repository.
Files that the user attaches can be read here. The user can choose a working directory in the interface, or give you files directly.
`;
  }
  const chosen = 'The user explicitly selected this as the working directory for this session.';
  if (!shellFolder || shellFolder === workingDirectory) return chosen;
  return `${chosen}

But this folder does not exist now: it may have been renamed, moved or deleted. Your shell starts in the session's own folder (${asFact(shellFolder)}). Before you do anything that belongs into the missing folder, tell the user, who can choose its new place in the interface.`;
}

/**
 * Tells the model where it can read a file that the user has attached. `name` may come from a stranger, and the text
 * becomes a part of the user's own message.
 */
export function describeAttachment(kind: string, name: string, path: string, markdownPath?: string): string {
  const format = markdownPath?.endsWith('.md') ? 'Markdown' : 'UTF-8';
  return [
    `[Attached ${kind}: ${asFact(name)}]`,
    `[Stored at: ${path}]`,
    ...(markdownPath ? [`[${format} version: ${markdownPath}]`] : []),
  ].join('\n');
}
