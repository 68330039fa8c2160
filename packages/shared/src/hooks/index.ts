export {
  AGENT_EVENTS,
  APP_EVENTS,
  validateHooksConfig,
  type HookDefinition,
  type HookEvent,
  type HookMatcher,
  type HooksConfig,
} from './hooks-file.ts';
export * from './validation.ts';
