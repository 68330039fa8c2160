import { THINKING_LEVEL_ORDER } from './thinking.ts';

const SWITCH = [true, false] as const;

/**
 * The application's simple settings, and what each may be. A new one begins here: it is then a field of the global
 * configuration, and pages use it as they use `spellCheck`, with `appBridge.getSpellCheck` and `setSpellCheck`.
 */
export const SETTINGS = {
  notificationsEnabled: SWITCH,
  autoCapitalisation: SWITCH,
  sendMessageKey: ['enter', 'cmd-enter'],
  spellCheck: SWITCH,
  keepAwakeWhileRunning: SWITCH,
  richToolDescriptions: SWITCH,
  colorTheme: 'any text',
  /** For new sessions of a workspace that has no level of its own. */
  defaultThinkingLevel: THINKING_LEVEL_ORDER,
} as const;

/** The defaults that config-defaults.json does not decide. */
export const SETTING_DEFAULTS = { richToolDescriptions: true };

export type Settings = {
  -readonly [Key in keyof typeof SETTINGS]: (typeof SETTINGS)[Key] extends readonly (infer Value)[] ? Value : string;
};
export type SendMessageKey = Settings['sendMessageKey'];
