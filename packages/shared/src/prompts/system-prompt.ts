import { getZorvaAssistantPrompt } from './assistant-prompt.ts';
import { formatDebugModeContext } from './debug-mode.ts';
import { getProjectContextFilesPrompt } from './project-context.ts';

interface SystemPromptParts {
  workspaceRootPath: string;
  /** The name of the agent runtime in the prompt. */
  backendName?: string;
  /** The section that describes the user. */
  preferences: string;
  /** The path of the application's log. Set only for an agent in debug mode. */
  logFilePath?: string;
  workingDirectory?: string;
  /** Paths relative to the working directory. */
  projectContextFiles: string[];
}

/**
 * Returns the system prompt of a session. Sessions must not call this directly. Their prompt builder calls it once and
 * keeps the result, so that the prompt does not change.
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
