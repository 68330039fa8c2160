/*
 * Provides sample data for the message composer and what surrounds it: attachments, permission
 * requests and background tasks, together with callbacks that write to the playground's log
 * instead of acting. The callbacks are spread into a complete set of composer properties, so a
 * preview can take either the callbacks alone or the whole set. Background tasks are built as tool
 * messages whose start is computed back from the page load.
 */
import type { FreeFormInputProps } from '@/components/input/composer-props.ts';
import type { FileAttachment, Message, PermissionRequest } from '../../../shared/types.ts';
import { log, logs } from '../log.ts';
import { secondsAgo } from './activities.ts';
import deployScript from './deploy-script.txt?raw';
import { mockSources, SESSION_ID, WORKSPACE_ID } from './workspace.ts';

/**
 * The size is written by hand and is not derived from the short base64 string, so changing one
 * does not require changing the other.
 */
export const sampleImageAttachment: FileAttachment = {
  type: 'image',
  path: '/Users/demo/screenshot.png',
  name: 'screenshot.png',
  mimeType: 'image/png',
  size: 245_000,
  base64: 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGPo33ITAAPyAh3UhD2aAAAAAElFTkSuQmCC',
};

export const samplePdfAttachment: FileAttachment = {
  type: 'pdf',
  path: '/Users/demo/design.pdf',
  name: 'design.pdf',
  mimeType: 'application/pdf',
  size: 1_024_000,
};

export const sampleCodeAttachment: FileAttachment = {
  type: 'text',
  path: '/Users/test/shop/src/Basket.tsx',
  name: 'Basket.tsx',
  mimeType: 'text/typescript',
  size: 8500,
};

/**
 * `satisfies` checks the object against the composer's properties and gives the parameters of the
 * inline handlers their types, while the object keeps its own narrower type for those who spread
 * it.
 */
export const mockInputCallbacks = {
  // log takes one value here, so the message and its attachments are wrapped in one object.
  onSubmit: (message, attachments) => log('Message submitted:', { message, attachments }),
  onModelChange: (model) => log('Model changed to:', model),
  onPermissionModeChange: logs('Permission mode changed:'),
  onUltrathinkChange: logs('Ultrathink changed:'),
  onSourcesChange: logs('Sources changed:'),
  onWorkingDirectoryChange: logs('Working directory changed:'),
  onStop: logs('Stop requested'),
} satisfies FreeFormInputProps;

export const mockAttachmentCallbacks = { onRemove: logs('Remove attachment at index:') };

export const sampleComposerProps = {
  ...mockInputCallbacks,
  sessionId: SESSION_ID,
  workspaceId: WORKSPACE_ID,
  placeholder: 'メッセージを入力...',
  currentModel: 'claude-sonnet-4-5-20250929',
  sources: mockSources,
  enabledSourceSlugs: ['github-api', 'local-files'],
  workingDirectory: '/Users/demo/projects/zorva-agent',
} satisfies FreeFormInputProps;

export const INSTALL_AND_BUILD = 'npm install && npm run build';

/**
 * Creates a new object at each call. `fields` is spread last, so a field in it wins, even one that
 * is explicitly undefined. Requests that must be told apart need their own requestId, since the
 * default is the same each time.
 */
export function mockPermissionRequest(fields?: Partial<PermissionRequest>): PermissionRequest {
  return {
    requestId: 'mock-permission-1',
    sessionId: 'mock-session',
    toolName: 'Bash',
    description: 'Execute a shell command to list files in the current directory',
    command: 'ls -la /Users/demo/projects',
    ...fields,
  };
}

export const samplePermissionRequest: PermissionRequest = {
  requestId: 'perm-1',
  sessionId: 'session-1',
  toolName: 'bash',
  description: 'Run shell command',
  command: 'npm install --save-dev vitest happy-dom',
};

/**
 * Keeps the tool name and the session of samplePermissionRequest and replaces the rest. Trimming
 * removes the line break that a text file may have at its end.
 */
export const veryLongPermissionRequest: PermissionRequest = {
  ...samplePermissionRequest,
  requestId: 'perm-3',
  description: 'Run complex deployment script',
  command: deployScript.trim(),
};

/** Returns a background task. With an intent it is an agent's task, and without one it is a shell command. */
function task(id: string, toolUseId: string, elapsedSeconds: number, toolIntent?: string): Message {
  // The message takes its id from toolUseId, while `id` goes into taskId or shellId, so a message
  // has one of the two and not both. The timestamp is the page load minus the elapsed seconds,
  // which keeps the two fields consistent at load time.
  return {
    id: toolUseId,
    role: 'tool',
    content: '',
    toolUseId,
    toolStatus: 'backgrounded',
    ...(toolIntent ? { taskId: id } : { shellId: id }),
    timestamp: secondsAgo(elapsedSeconds),
    elapsedSeconds,
    toolIntent,
  };
}

/**
 * The first has an intent and gets a taskId; the second has none and gets a shellId. Their times
 * are 45 seconds and 2 minutes 34 seconds.
 */
export const sampleBackgroundTasks = [
  task('task-abc123', 'tool-1', 45, 'Explore codebase structure'),
  task('shell-xyz456', 'tool-2', 154),
];

export const singleBackgroundTask = [task('task-123456', 'tool-single', 23, 'Search for source files')];

/**
 * The times cover three magnitudes: 3723 seconds are 1 hour, 2 minutes and 3 seconds, 245 are 4
 * minutes and 5 seconds, and 12 stay below a minute.
 */
export const longRunningTasks = [
  task('task-long-1', 'tool-long-1', 3723, 'Refactor authentication system'),
  task('shell-long-2', 'tool-long-2', 245),
  task('task-long-3', 'tool-long-3', 12, 'Run tests'),
];
