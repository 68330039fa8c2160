export { BaseEventAdapter } from './base-event-adapter.ts';
export { ClaudeEventAdapter, getResultError, type ClaudeEventAdapterOptions } from './claude-event-adapter.ts';
export { parseReadCommand, type ReadCommandInfo } from './read-command.ts';
export { buildWindowsSkillsDirError } from './windows-skills-error.ts';
