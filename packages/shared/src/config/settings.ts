import { SETTING_DEFAULTS, type Settings, type StoredConfig } from '@zorva-agent/core';
import { loadConfigDefaults } from '../defaults/index.ts';
import { createLogger } from '../utils/index.ts';
import { getConfigPath, loadStoredConfig, loadUndamagedConfig, saveConfig } from './stored-config.ts';

const log = createLogger('config');

export const [getNotificationsEnabled, setNotificationsEnabled] = setting('notificationsEnabled');
export const [getAutoCapitalisation, setAutoCapitalisation] = setting('autoCapitalisation');
export const [getSendMessageKey, setSendMessageKey] = setting('sendMessageKey');
export const [getSpellCheck, setSpellCheck] = setting('spellCheck');
export const [getKeepAwakeWhileRunning, setKeepAwakeWhileRunning] = setting('keepAwakeWhileRunning');
export const [getColorTheme, setColorTheme] = setting('colorTheme');
export const [getRichToolDescriptions, setRichToolDescriptions] = setting('richToolDescriptions');
export const [getDefaultThinkingLevel, setDefaultThinkingLevel] = setting('defaultThinkingLevel');

/**
 * Returns a function that reads a setting and one that stores it. A setting that the user never changed has its default
 * value. Both functions throw if the configuration is damaged, so that a default is never mistaken for the user's
 * choice.
 */
export function setting<Key extends keyof Settings>(key: Key) {
  const get = (): Settings[Key] => {
    const chosen: Partial<Settings> | null = loadUndamagedConfig();
    const ownDefaults: Partial<Settings> = SETTING_DEFAULTS;
    return chosen?.[key] ?? ownDefaults[key] ?? loadDefaults()[key];
  };
  const set = (value: Settings[Key]) => updateOrThrow({ [key]: value });
  return [get, set] as const;
}

export const getDismissedUpdateVersion = () => loadUndamagedConfig()?.dismissedUpdateVersion ?? null;
export const setDismissedUpdateVersion = (version: string) => updateOrThrow({ dismissedUpdateVersion: version });

export function getGitBashPath(): string | undefined {
  return loadStoredConfig()?.gitBashPath;
}

export function setGitBashPath(path: string): boolean {
  const isSaved = update({ gitBashPath: path });
  if (!isSaved) log.warn('Failed to persist Git Bash path: config could not be loaded');
  return isSaved;
}

export function clearGitBashPath(): void {
  clear('gitBashPath');
}

export function clearDismissedUpdateVersion(): void {
  clear('dismissedUpdateVersion');
}

function loadDefaults(): Settings {
  const { defaults, workspaceDefaults } = loadConfigDefaults();
  return { ...defaults, defaultThinkingLevel: workspaceDefaults.thinkingLevel, ...SETTING_DEFAULTS };
}

function clear(key: 'gitBashPath' | 'dismissedUpdateVersion'): void {
  if (loadStoredConfig()?.[key] !== undefined) update({ [key]: undefined });
}

function updateOrThrow(changes: Partial<StoredConfig>): void {
  if (!update(changes)) throw new Error(`設定ファイル ${getConfigPath()} を読み取れません。`);
}

/** Returns false if there is no configuration. */
function update(changes: Partial<StoredConfig>): boolean {
  const config = loadStoredConfig();
  if (config) saveConfig({ ...config, ...changes });
  return config !== null;
}
