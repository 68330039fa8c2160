import * as z from 'zod';
import { createLogger } from '../utils/index.ts';
import { ifGiven, listOf, permissionMode } from '../validation/index.ts';

const log = createLogger('hooks');

// The format of hooks.json. This file of a workspace lists what to run for each event.

/** Events that the application triggers. */
export const APP_EVENTS = [
  'LabelAdd',
  'LabelRemove',
  'LabelConfigChange',
  'PermissionModeChange',
  'FlagChange',
  'SessionStatusChange',
  'SchedulerTick',
] as const;

/** Events that the Claude runtime triggers during a turn. */
export const AGENT_EVENTS = [
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'Notification',
  'UserPromptSubmit',
  'SessionStart',
  'SessionEnd',
  'Stop',
  'SubagentStart',
  'SubagentStop',
  'PreCompact',
  'PermissionRequest',
  'Setup',
] as const;

export type HookEvent = (typeof APP_EVENTS)[number] | (typeof AGENT_EVENTS)[number];

/** Old event names that a file may still contain. */
export const DEPRECATED_EVENT_ALIASES: ReadonlyMap<string, HookEvent> = new Map([
  ['TodoStateChange', 'SessionStatusChange'],
]);

const HookDefinitionSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('command'),
    command: z.string().min(1, 'Command cannot be empty'),
    /** In milliseconds. */
    timeout: ifGiven(z.number().positive()),
  }),
  /** Starts a new session with this prompt. */
  z.object({ type: z.literal('prompt'), prompt: z.string().min(1, 'Prompt cannot be empty') }),
]);

const HookMatcherSchema = z.object({
  /** A regular expression for the event's value. If missing, the hooks run for every event of this name. */
  matcher: ifGiven(z.string()),
  cron: ifGiven(z.string()),
  timezone: ifGiven(z.string()),
  permissionMode: ifGiven(permissionMode),
  /** Labels for the sessions that hooks of the type "prompt" start. */
  labels: ifGiven(z.array(z.string())),
  enabled: ifGiven(z.boolean()),
  hooks: z.array(HookDefinitionSchema).min(1, 'At least one hook required'),
});

export const HooksConfigSchema = z.object({
  version: ifGiven(z.number()),
  hooks: z.record(z.string(), z.array(HookMatcherSchema)).default({}),
});

export type HookDefinition = z.infer<typeof HookDefinitionSchema>;
export type HookMatcher = z.infer<typeof HookMatcherSchema>;
/** The content of the file. It may contain unknown event names. */
export type HooksFile = z.infer<typeof HooksConfigSchema>;

export interface HooksConfig {
  version?: number;
  hooks: Partial<Record<HookEvent, HookMatcher[]>>;
}

/**
 * Leaves out every invalid matcher as a whole. If only its invalid pattern were left out, the matcher would run for
 * every event.
 */
const runnableHooks = HooksConfigSchema.extend({
  hooks: z.record(z.string(), listOf(HookMatcherSchema).catch([])).default({}),
});

/**
 * Returns the valid hooks as `config`, or null if the content is not a hooks file. `errors` lists every error,
 * including those of left-out hooks.
 */
export function validateHooksConfig(content: unknown): { config: HooksConfig | null; errors: string[] } {
  const { data } = runnableHooks.safeParse(content);
  const issues = HooksConfigSchema.safeParse(content).error?.issues ?? [];
  return {
    config: data ? normalizeHooks(data) : null,
    errors: issues.map(({ path, message }) => (path.length > 0 ? `${path.join('.')}: ${message}` : message)),
  };
}

/** Moves matchers with an old event name to the new one, and removes those with an unknown name. */
export function normalizeHooks({ version, hooks }: HooksFile): HooksConfig {
  const config: HooksConfig = { version, hooks: {} };
  const unknownNames: string[] = [];
  for (const [name, matchers] of Object.entries(hooks)) {
    const event = findEvent(name);
    if (!event) {
      unknownNames.push(name);
      continue;
    }
    if (event !== name) log.warn(`Deprecated event name "${name}" — use "${event}" instead`);
    config.hooks[event] = [...(config.hooks[event] ?? []), ...matchers];
  }
  if (unknownNames.length > 0) log.warn(`Unknown event types ignored: ${unknownNames.join(', ')}`);
  return config;
}

function findEvent(name: string): HookEvent | undefined {
  return DEPRECATED_EVENT_ALIASES.get(name) ?? [...APP_EVENTS, ...AGENT_EVENTS].find((event) => event === name);
}
