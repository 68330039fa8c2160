/*
 * Pairs each key of `Settings` with its two channels, and derives the types of the requests from
 * that single table. A key added to `Settings` doesn't compile until it has a pair here.
 * `SettingRequests` then gains both functions with no further edit.
 */
import type { Settings } from '@zorva-agent/core';
import { IPC_CHANNELS, type IpcChannel } from './channels.ts';

/**
 * The channels of the application's simple settings. The first channel reads the setting, and the second one changes
 * it.
 */
export const SETTING_CHANNELS = {
  notificationsEnabled: [IPC_CHANNELS.NOTIFICATION_GET_ENABLED, IPC_CHANNELS.NOTIFICATION_SET_ENABLED],
  autoCapitalisation: [IPC_CHANNELS.INPUT_GET_AUTO_CAPITALISATION, IPC_CHANNELS.INPUT_SET_AUTO_CAPITALISATION],
  sendMessageKey: [IPC_CHANNELS.INPUT_GET_SEND_MESSAGE_KEY, IPC_CHANNELS.INPUT_SET_SEND_MESSAGE_KEY],
  spellCheck: [IPC_CHANNELS.INPUT_GET_SPELL_CHECK, IPC_CHANNELS.INPUT_SET_SPELL_CHECK],
  keepAwakeWhileRunning: [IPC_CHANNELS.POWER_GET_KEEP_AWAKE, IPC_CHANNELS.POWER_SET_KEEP_AWAKE],
  richToolDescriptions: [
    IPC_CHANNELS.APPEARANCE_GET_RICH_TOOL_DESCRIPTIONS,
    IPC_CHANNELS.APPEARANCE_SET_RICH_TOOL_DESCRIPTIONS,
  ],
  colorTheme: [IPC_CHANNELS.THEME_GET_COLOR_THEME, IPC_CHANNELS.THEME_SET_COLOR_THEME],
  defaultThinkingLevel: [
    IPC_CHANNELS.SETTINGS_GET_DEFAULT_THINKING_LEVEL,
    IPC_CHANNELS.SETTINGS_SET_DEFAULT_THINKING_LEVEL,
  ],
} as const satisfies Record<keyof Settings, readonly [read: IpcChannel, change: IpcChannel]>;

/**
 * Keeps each pair as a tuple, so that `[0]` and `[1]` below pick one exact channel.
 */
type Channels = typeof SETTING_CHANNELS;
/**
 * Renames each key to its read channel. `spellCheck`, for example, becomes a function under
 * `INPUT_GET_SPELL_CHECK` that returns `Settings['spellCheck']`.
 */
type Reads = { [Key in keyof Settings as Channels[Key][0]]: () => Settings[Key] };
type Changes = { [Key in keyof Settings as Channels[Key][1]]: (value: Settings[Key]) => void };

export interface SettingRequests extends Reads, Changes {}
