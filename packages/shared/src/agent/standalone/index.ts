// For programs that drive an agent without this application's session manager. Nothing in the application uses it.
export * from './config-validator.ts';
export * from './global-permissions.ts';
export * from './session-lifecycle.ts';
