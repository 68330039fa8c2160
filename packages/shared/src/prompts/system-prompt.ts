import { getZorvaAssistantPrompt } from './assistant-prompt.ts';
import { formatDebugModeContext } from './debug-mode.ts';
import { getProjectContextFilesPrompt } from './project-context.ts';

export interface SystemPromptParts {
  workspaceRootPath: string;
  /** The name of the agent runtime in the prompt. */
  backendName?: string;
  /** The section about the user. */
  preferences: string;
  /** The path of the application's log. Set only for an agent in debug mode. */
  logFilePath?: string;
  workingDirectory?: string;
  /** Paths relative to the working directory. */
  projectContextFiles: string[];
}

/**
 * Returns the system prompt of a session. Sessions must not call this directly, but get it from their prompt builder,
 * which keeps it unchanged.
 */
export function getSystemPrompt(parts: SystemPromptParts): string {
  return [
    getZorvaAssistantPrompt(parts.workspaceRootPath, parts.backendName),
    parts.preferences,
    formatDebugModeContext(parts.logFilePath),
    getProjectContextFilesPrompt(parts.workingDirectory, parts.projectContextFiles),
  ]
    .filter(Boolean)
    .join('\n\n');
}
