// For other programs that use session files. The application itself does not use these modules, because its session
// manager holds every session in memory, and the next save would undo a change that was made only in the file.
export * from './plans.ts';
export * from './session-lists.ts';
export * from './storage.ts';
export * from './sub-sessions.ts';
