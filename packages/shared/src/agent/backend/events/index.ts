export * from './base-event-adapter.ts';
export * from './claude-event-adapter.ts';
export * from './read-command.ts';
export * from './windows-skills-error.ts';
