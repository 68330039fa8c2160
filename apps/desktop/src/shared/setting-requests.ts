import { SETTINGS, type Settings } from '@zorva-agent/core';
import { capitalize } from '@zorva-agent/core/utils';
import { IPC_CHANNELS } from './channels.ts';

/** The channels that read and change a setting. Those that are not listed are `settings:getX` and `settings:setX`. */
const CHANNELS = {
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
} as const;

type Channels<Key extends keyof Settings> = Key extends keyof typeof CHANNELS
  ? (typeof CHANNELS)[Key]
  : readonly [`settings:get${Capitalize<Key>}`, `settings:set${Capitalize<Key>}`];

type Reads = { [Key in keyof Settings as Channels<Key>[0]]: () => Settings[Key] };
type Changes = { [Key in keyof Settings as Channels<Key>[1]]: (value: Settings[Key]) => void };
export interface SettingRequests extends Reads, Changes {}

type Members = { [Key in keyof Settings as `get${Capitalize<Key>}`]: readonly [Channels<Key>[0], 0] } & {
  [Key in keyof Settings as `set${Capitalize<Key>}`]: readonly [Channels<Key>[1], 1];
};

/** All settings, each with its channels and its members of `appBridge`. */
export const settingRequests = (Object.keys(SETTINGS) as (keyof Settings)[]).map((key) => {
  const name = capitalize(key);
  const named: { [Key in keyof Settings]?: readonly [string, string] } = CHANNELS;
  const [read, change] = named[key] ?? [`settings:get${name}`, `settings:set${name}`];
  return { key, read, change, members: { [`get${name}`]: [read, 0], [`set${name}`]: [change, 1] } };
});

export const SETTING_MEMBERS: Members = Object.assign({}, ...settingRequests.map(({ members }) => members));
