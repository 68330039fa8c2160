import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { recordLog } from '../utils/test-log.ts';
import * as settings from './settings.ts';
import { getConfigPath, saveConfig } from './stored-config.ts';

test('a setting has its default value until the user changes it', () => {
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  expect(settings.getSendMessageKey()).toBe('enter');
  expect(settings.getNotificationsEnabled()).toBe(true);
  expect(settings.getRichToolDescriptions()).toBe(true);
  expect(settings.getGitBashPath()).toBeUndefined();
  expect(settings.getDismissedUpdateVersion()).toBeNull();

  settings.setSendMessageKey('cmd-enter');
  settings.setNotificationsEnabled(false);
  expect(settings.setGitBashPath('C:\\Git\\bash.exe')).toBe(true);
  expect(settings.getSendMessageKey()).toBe('cmd-enter');
  expect(settings.getNotificationsEnabled()).toBe(false);
  settings.clearGitBashPath();
  expect(readFileSync(getConfigPath(), 'utf8')).not.toContain('gitBashPath');
});

test('without a configuration, a setter throws and creates no file', () => {
  rmSync(getConfigPath());
  const warn = recordLog('warn');
  expect(() => settings.setSpellCheck(true)).toThrow('を読み取れません');
  settings.clearDismissedUpdateVersion();
  expect(settings.setGitBashPath('/bash')).toBe(false);
  expect(warn).toEqual([['Failed to persist Git Bash path: config could not be loaded']]);
  expect(settings.getSpellCheck()).toBe(false);
});

test('reading a setting from a damaged file throws instead of returning the default', () => {
  writeFileSync(getConfigPath(), '{ half');
  for (const get of [settings.getColorTheme, settings.getKeepAwakeWhileRunning, settings.getRichToolDescriptions]) {
    expect(get).toThrow('を読み取れません');
  }
});
