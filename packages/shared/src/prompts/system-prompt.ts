import { getZorvaAssistantPrompt } from './assistant-prompt.ts';
import { formatDebugModeContext } from './debug-mode.ts';
import { getProjectContextFilesPrompt } from './project-context.ts';

export interface SystemPromptParts {
  workspaceRootPath: string;
  /** What the prompt calls the agent runtime. */
  backendName?: string;
  /** The section about the user. */
  preferences: string;
  /** The application's log, which only an agent in debug mode is told of. */
  logFilePath?: string;
  workingDirectory?: string;
  /** In the working directory. */
  projectContextFiles: string[];
}

/** The standing instructions of a session. Sessions get theirs from their prompt builder, which keeps it the same. */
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
