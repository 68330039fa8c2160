// For programs that work with session files without this application. Nothing in the application uses it: the session
// manager holds every session in memory, and its next save would undo a change that was made in the file alone.
export * from './plans.ts';
export * from './session-lists.ts';
export * from './storage.ts';
export * from './sub-sessions.ts';
