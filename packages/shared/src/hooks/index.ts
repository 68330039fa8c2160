export {
  AGENT_EVENTS,
  APP_EVENTS,
  validateHooksConfig,
  type HookDefinition,
  type HookEvent,
  type HookMatcher,
  type HooksConfig,
} from './hooks-file.ts';
export { validateHooks, validateHooksContent } from './validation.ts';
