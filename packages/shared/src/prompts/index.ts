export * from './message-context.ts';
export * from './mini-prompt.ts';
export * from './outside-text.ts';
export { findAllProjectContextFiles } from './project-context.ts';
export * from './recovery.ts';
export * from './system-prompt.ts';
export * from './titles.ts';
