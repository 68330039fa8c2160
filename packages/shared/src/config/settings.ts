import { createLogger } from '../utils/index.ts';
import type { StoredConfig } from '@zorva-agent/core';
import { loadConfigDefaults, type ConfigDefaults } from '../defaults/index.ts';
import { getConfigPath, loadStoredConfig, loadUndamagedConfig, saveConfig } from './stored-config.ts';

const log = createLogger('config');

// The application's settings. A getter answers the default as long as the user has chosen nothing, and fails when
// the configuration is damaged: the default would pass for the user's choice. A setter fails when the configuration
// cannot be read or written.

export const [getNotificationsEnabled, setNotificationsEnabled] = setting('notificationsEnabled', builtIn);
export const [getAutoCapitalisation, setAutoCapitalisation] = setting('autoCapitalisation', builtIn);
export const [getSendMessageKey, setSendMessageKey] = setting('sendMessageKey', builtIn);
export const [getSpellCheck, setSpellCheck] = setting('spellCheck', builtIn);
export const [getKeepAwakeWhileRunning, setKeepAwakeWhileRunning] = setting('keepAwakeWhileRunning', builtIn);
export const [getColorTheme, setColorTheme] = setting('colorTheme', builtIn);
export const [getRichToolDescriptions, setRichToolDescriptions] = setting('richToolDescriptions', () => true);
export const [getDefaultThinkingLevel, setDefaultThinkingLevel] = setting(
  'defaultThinkingLevel',
  () => loadConfigDefaults().workspaceDefaults.thinkingLevel,
);
export const [getDismissedUpdateVersion, setDismissedUpdateVersion] = setting('dismissedUpdateVersion', () => null);

export function getGitBashPath(): string | undefined {
  return loadStoredConfig()?.gitBashPath;
}

export function setGitBashPath(path: string): boolean {
  const isSaved = update((config) => (config.gitBashPath = path));
  if (!isSaved) log.warn('Failed to persist Git Bash path: config could not be loaded');
  return isSaved;
}

export function clearGitBashPath(): void {
  clear('gitBashPath');
}

export function clearDismissedUpdateVersion(): void {
  clear('dismissedUpdateVersion');
}

function setting<Key extends keyof StoredConfig, Default>(key: Key, getDefault: (key: Key) => Default) {
  const get = () => loadUndamagedConfig()?.[key] ?? getDefault(key);
  const set = (value: NonNullable<StoredConfig[Key]>) => {
    if (!update((config) => (config[key] = value))) throw new Error(`Cannot read the configuration ${getConfigPath()}`);
  };
  return [get, set] as const;
}

function builtIn<Key extends keyof ConfigDefaults['defaults']>(key: Key) {
  return loadConfigDefaults().defaults[key];
}

function clear(key: 'gitBashPath' | 'dismissedUpdateVersion'): void {
  if (loadStoredConfig()?.[key] !== undefined) update((config) => delete config[key]);
}

/** False when there is no configuration. */
function update(change: (config: StoredConfig) => void): boolean {
  const config = loadStoredConfig();
  if (!config) return false;
  change(config);
  saveConfig(config);
  return true;
}
