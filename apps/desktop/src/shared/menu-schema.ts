import { IPC_CHANNELS } from './channels.ts';
import type { EventChannel } from './events.ts';
import type { RequestChannel } from './requests.ts';
import { SETTINGS_PAGES, type SettingsSubpage } from './settings-pages.ts';

// The items of the application's menu. `icon` is the name of a line icon in the pages.

interface MenuEntry {
  label: string;
  icon: string;
  shortcutDisplayMac?: string;
  shortcutDisplayOther?: string;
}

/** A menu item that runs an action of the page. */
export interface MenuItemAction extends MenuEntry {
  type: 'action';
  id: 'toggleFocusMode' | 'toggleSidebar';
  shortcut: string;
  ipcChannel: EventChannel;
}

/** A menu item for an editing or window operation, such as copy. The page asks the main process to run it. */
export interface MenuItemRole extends MenuEntry {
  type: 'role';
  role: MenuRole;
  ipcChannel: RequestChannel;
}

export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'zoomIn'
  | 'zoomOut'
  | 'resetZoom'
  | 'minimize'
  | 'zoom';

export interface MenuItemSeparator {
  type: 'separator';
}

export type MenuItem = MenuItemAction | MenuItemRole | MenuItemSeparator;

export interface MenuSection {
  id: string;
  label: string;
  icon: string;
  items: MenuItem[];
}

export interface SettingsMenuItem {
  id: SettingsSubpage;
  label: string;
  icon: string;
  description: string;
}

/** The texts of the menu. The pages' table of texts contains them as the group `appMenu`. */
export const MENU_TEXTS = {
  newWindow: '新しいウィンドウ',
  openInNewWindow: '新しいウィンドウで開く',
  edit: '編集',
  view: '表示',
  window: 'ウィンドウ',
  undo: '元に戻す',
  redo: 'やり直す',
  cut: '切り取り',
  copy: 'コピー',
  paste: '貼り付け',
  selectAll: 'すべて選択',
  zoomIn: '拡大',
  zoomOut: '縮小',
  resetZoom: 'ズームをリセット',
  toggleFocusMode: 'フォーカスモードを切り替え',
  toggleSidebar: 'サイドバーを切り替え',
  minimize: '最小化',
  maximize: '最大化',
} as const;

const separator: MenuItemSeparator = { type: 'separator' };

export const EDIT_MENU: MenuSection = {
  id: 'edit',
  label: MENU_TEXTS.edit,
  icon: 'Pencil',
  items: [
    role('undo', MENU_TEXTS.undo, 'Undo2', IPC_CHANNELS.MENU_UNDO, '⌘Z', 'Ctrl+Z'),
    role('redo', MENU_TEXTS.redo, 'Redo2', IPC_CHANNELS.MENU_REDO, '⌘⇧Z', 'Ctrl+Shift+Z'),
    separator,
    role('cut', MENU_TEXTS.cut, 'Scissors', IPC_CHANNELS.MENU_CUT, '⌘X', 'Ctrl+X'),
    role('copy', MENU_TEXTS.copy, 'Copy', IPC_CHANNELS.MENU_COPY, '⌘C', 'Ctrl+C'),
    role('paste', MENU_TEXTS.paste, 'ClipboardPaste', IPC_CHANNELS.MENU_PASTE, '⌘V', 'Ctrl+V'),
    separator,
    role('selectAll', MENU_TEXTS.selectAll, 'TextSelect', IPC_CHANNELS.MENU_SELECT_ALL, '⌘A', 'Ctrl+A'),
  ],
};

export const VIEW_MENU: MenuSection = {
  id: 'view',
  label: MENU_TEXTS.view,
  icon: 'Eye',
  items: [
    role('zoomIn', MENU_TEXTS.zoomIn, 'ZoomIn', IPC_CHANNELS.MENU_ZOOM_IN, '⌘+', 'Ctrl++'),
    role('zoomOut', MENU_TEXTS.zoomOut, 'ZoomOut', IPC_CHANNELS.MENU_ZOOM_OUT, '⌘-', 'Ctrl+-'),
    role('resetZoom', MENU_TEXTS.resetZoom, 'RotateCcw', IPC_CHANNELS.MENU_ZOOM_RESET, '⌘0', 'Ctrl+0'),
    separator,
    action('toggleFocusMode', MENU_TEXTS.toggleFocusMode, 'Focus', IPC_CHANNELS.MENU_TOGGLE_FOCUS_MODE, '.'),
    action('toggleSidebar', MENU_TEXTS.toggleSidebar, 'PanelLeft', IPC_CHANNELS.MENU_TOGGLE_SIDEBAR, 'B'),
  ],
};

export const WINDOW_MENU: MenuSection = {
  id: 'window',
  label: MENU_TEXTS.window,
  icon: 'AppWindow',
  items: [
    role('minimize', MENU_TEXTS.minimize, 'Minimize2', IPC_CHANNELS.MENU_MINIMIZE, '⌘M'),
    role('zoom', MENU_TEXTS.maximize, 'Maximize2', IPC_CHANNELS.MENU_MAXIMIZE),
  ],
};

export const SETTINGS_ICONS: Record<SettingsSubpage, string> = {
  app: 'ToggleRight',
  ai: 'Sparkles',
  appearance: 'Palette',
  input: 'Keyboard',
  workspace: 'Building2',
  permissions: 'ShieldCheck',
  labels: 'Tag',
  shortcuts: 'Keyboard',
  preferences: 'UserCircle',
};

export const SETTINGS_ITEMS: readonly SettingsMenuItem[] = SETTINGS_PAGES.map(({ id, label, description }) => ({
  id,
  label,
  description,
  icon: SETTINGS_ICONS[id],
}));

/** Returns the item's shortcut as the menu shows it, or an empty string if the item has none. */
export function getShortcutDisplay(item: MenuItemAction | MenuItemRole, isMac: boolean): string {
  return (isMac ? item.shortcutDisplayMac : item.shortcutDisplayOther) ?? '';
}

function role(
  role: MenuRole,
  label: string,
  icon: string,
  ipcChannel: RequestChannel,
  shortcutDisplayMac?: string,
  shortcutDisplayOther?: string,
): MenuItemRole {
  return { type: 'role', role, label, icon, ipcChannel, shortcutDisplayMac, shortcutDisplayOther };
}

function action(
  id: MenuItemAction['id'],
  label: string,
  icon: string,
  ipcChannel: EventChannel,
  key: string,
): MenuItemAction {
  const shortcuts = {
    shortcut: `CmdOrCtrl+${key}`,
    shortcutDisplayMac: `⌘${key}`,
    shortcutDisplayOther: `Ctrl+${key}`,
  };
  return { type: 'action', id, label, icon, ipcChannel, ...shortcuts };
}
