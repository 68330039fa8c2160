// For other programs that use session files. The application itself must not use these modules. Its session manager
// keeps every session in memory, so its next save would undo a change that was made only in the file.
export * from './plans.ts';
export * from './session-lists.ts';
export * from './storage.ts';
export * from './sub-sessions.ts';
