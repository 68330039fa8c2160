import { THINKING_LEVEL_ORDER } from './thinking.ts';

const SWITCH = [true, false] as const;

/**
 * The application's simple settings and their allowed values. To add a setting, start here. It becomes a field of the
 * global configuration. The type checker then reports that it needs a default, channels and members of `appBridge`.
 */
export const SETTINGS = {
  notificationsEnabled: SWITCH,
  autoCapitalisation: SWITCH,
  sendMessageKey: ['enter', 'cmd-enter'],
  spellCheck: SWITCH,
  keepAwakeWhileRunning: SWITCH,
  richToolDescriptions: SWITCH,
  colorTheme: 'any text',
  /** For new sessions, unless their workspace has a level of its own. */
  defaultThinkingLevel: THINKING_LEVEL_ORDER,
} as const;

/** Fixed defaults. The values that config-defaults.json has for these settings are ignored. */
export const SETTING_DEFAULTS = { richToolDescriptions: true };

export type Settings = {
  -readonly [Key in keyof typeof SETTINGS]: (typeof SETTINGS)[Key] extends readonly (infer Value)[] ? Value : string;
};
export type SendMessageKey = Settings['sendMessageKey'];
