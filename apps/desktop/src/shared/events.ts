import type { LoadedSkill, LoadedSource, ThemeOverrides } from '@zorva-agent/core';
import type { IPC_CHANNELS } from './channels.ts';
import type { DeepLinkNavigation, ThemePreferences, UpdateInfo } from './records.ts';
import type { SessionEvent } from './session-events.ts';

/** The events that the main process sends to the pages, and the values of each. */
export interface Events {
  [IPC_CHANNELS.SESSION_EVENT]: [event: SessionEvent];
  [IPC_CHANNELS.SESSION_FILES_CHANGED]: [sessionId: string];

  /** Asks the page whether the window may close. The page answers with WINDOW_CONFIRM_CLOSE or WINDOW_CANCEL_CLOSE. */
  [IPC_CHANNELS.WINDOW_CLOSE_REQUESTED]: [];
  [IPC_CHANNELS.WINDOW_FOCUS_STATE]: [isFocused: boolean];

  [IPC_CHANNELS.SYSTEM_THEME_CHANGED]: [isDark: boolean];
  [IPC_CHANNELS.THEME_APP_CHANGED]: [theme: ThemeOverrides | null];
  [IPC_CHANNELS.THEME_PREFERENCES_CHANGED]: [preferences: ThemePreferences];
  [IPC_CHANNELS.THEME_WORKSPACE_THEME_CHANGED]: [change: { workspaceId: string; themeId: string | null }];

  [IPC_CHANNELS.UPDATE_AVAILABLE]: [update: UpdateInfo];
  [IPC_CHANNELS.UPDATE_DOWNLOAD_PROGRESS]: [percent: number];

  [IPC_CHANNELS.MENU_NEW_CHAT]: [];
  [IPC_CHANNELS.MENU_OPEN_SETTINGS]: [];
  [IPC_CHANNELS.MENU_KEYBOARD_SHORTCUTS]: [];
  [IPC_CHANNELS.MENU_TOGGLE_FOCUS_MODE]: [];
  [IPC_CHANNELS.MENU_TOGGLE_SIDEBAR]: [];

  [IPC_CHANNELS.DEEP_LINK_NAVIGATE]: [navigation: DeepLinkNavigation];
  [IPC_CHANNELS.NOTIFICATION_NAVIGATE]: [target: { workspaceId: string; sessionId: string }];
  [IPC_CHANNELS.BADGE_DRAW]: [badge: { count: number; iconDataUrl: string }];

  /** A setting, or a workspace's name or icon, has changed. The pages then reload the settings that they show. */
  [IPC_CHANNELS.SETTINGS_CHANGED]: [];
  [IPC_CHANNELS.LLM_CONNECTIONS_CHANGED]: [];
  [IPC_CHANNELS.COPILOT_DEVICE_CODE]: [code: { userCode: string; verificationUri: string }];
  [IPC_CHANNELS.DEFAULT_PERMISSIONS_CHANGED]: [nothing: null];

  // These events contain a complete list of one workspace, but not the workspace's id. So only the windows of that
  // workspace receive them.
  [IPC_CHANNELS.SOURCES_CHANGED]: [sources: LoadedSource[]];
  [IPC_CHANNELS.SKILLS_CHANGED]: [skills: LoadedSkill[]];

  [IPC_CHANNELS.AGENTS_CHANGED]: [workspaceId: string];
  [IPC_CHANNELS.STATUSES_CHANGED]: [workspaceId: string];
  [IPC_CHANNELS.LABELS_CHANGED]: [workspaceId: string];
}

export type EventChannel = keyof Events;
