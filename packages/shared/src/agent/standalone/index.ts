// For programs that run an agent without this application's session manager. The application itself does not use these
// modules.
export * from './config-validator.ts';
export * from './global-permissions.ts';
export * from './session-lifecycle.ts';
