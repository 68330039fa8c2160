export interface ActionDefinition {
  id: ActionId;
  label: string;
  description?: string;
  /** Modifiers and a key, separated by "+". "mod" means Command on macOS and Control on other systems. */
  defaultHotkey: string;
  category: string;
  scope?: 'global' | 'session-list' | 'chat' | 'sidebar';
  /** The hotkey also works while a text field has the focus. */
  inputSafe?: boolean;
  /** The hotkey also works while a dialog covers the window. Set only for actions that change nothing behind the dialog. */
  dialogSafe?: boolean;
  /** The action runs repeatedly while the key is held down. Without this, it runs once. */
  repeats?: boolean;
}

export type ActionId = keyof typeof table;

const general = { category: 'General' } as const;
const navigation = { category: 'Navigation' } as const;
const view = { category: 'View' } as const;
const sessionList = { category: 'Session List', scope: 'session-list' } as const;
const chat = { category: 'Chat' } as const;
const inputSafe = true;
const dialogSafe = true;
const repeats = true;

// If two actions have the same hotkey, the upper one is tried first. `inputSafe` is missing only where a text field uses
// the hotkey itself, because the composer has the focus most of the time.
const table = {
  'app.newChat': {
    ...general,
    inputSafe,
    defaultHotkey: 'mod+n',
    label: '新しいチャット',
    description: '新しいチャットセッションを作成',
  },
  'app.settings': {
    ...general,
    inputSafe,
    defaultHotkey: 'mod+,',
    label: '設定',
    description: 'アプリケーション設定を開く',
  },
  'app.toggleTheme': {
    ...general,
    inputSafe,
    dialogSafe,
    defaultHotkey: 'mod+shift+a',
    label: 'Toggle Theme',
    description: 'Switch between light and dark mode',
  },
  'app.search': { ...general, inputSafe, defaultHotkey: 'mod+f', label: 'Search', description: 'Open search panel' },
  'app.keyboardShortcuts': {
    ...general,
    inputSafe,
    defaultHotkey: 'mod+/',
    label: 'キーボードショートカット',
    description: 'キーボードショートカット一覧を表示',
  },
  'app.newWindow': {
    ...general,
    inputSafe,
    dialogSafe,
    defaultHotkey: 'mod+shift+n',
    label: 'New Window',
    description: 'Open a new window',
  },
  'app.quit': {
    ...general,
    inputSafe,
    dialogSafe,
    defaultHotkey: 'mod+q',
    label: 'Quit',
    description: 'Quit the application',
  },
  'nav.focusSidebar': { ...navigation, inputSafe, defaultHotkey: 'mod+1', label: 'Focus Sidebar' },
  'nav.focusSessionList': { ...navigation, inputSafe, defaultHotkey: 'mod+2', label: 'Focus Session List' },
  'nav.focusChat': { ...navigation, inputSafe, defaultHotkey: 'mod+3', label: 'Focus Chat' },
  'nav.nextZone': { ...navigation, repeats, defaultHotkey: 'tab', label: 'Focus Next Zone' },
  'nav.goBack': {
    ...navigation,
    inputSafe,
    repeats,
    defaultHotkey: 'mod+[',
    label: 'Go Back',
    description: 'Navigate to previous session',
  },
  'nav.goForward': {
    ...navigation,
    inputSafe,
    repeats,
    defaultHotkey: 'mod+]',
    label: 'Go Forward',
    description: 'Navigate to next session',
  },
  'nav.goBackAlt': {
    ...navigation,
    repeats,
    defaultHotkey: 'mod+left',
    label: 'Go Back',
    description: 'Navigate to previous session (arrow key)',
  },
  'nav.goForwardAlt': {
    ...navigation,
    repeats,
    defaultHotkey: 'mod+right',
    label: 'Go Forward',
    description: 'Navigate to next session (arrow key)',
  },
  'view.toggleSidebar': { ...view, inputSafe, defaultHotkey: 'mod+b', label: 'Toggle Sidebar' },
  'view.toggleFocusMode': {
    ...view,
    inputSafe,
    defaultHotkey: 'mod+.',
    label: 'Toggle Focus Mode',
    description: 'Hide both sidebars for distraction-free work',
  },
  'sessionList.selectAll': { ...sessionList, defaultHotkey: 'mod+a', label: 'Select All Sessions' },
  'sessionList.clearSelection': { ...sessionList, inputSafe, defaultHotkey: 'escape', label: 'Clear Selection' },
  'chat.stopProcessing': {
    ...chat,
    inputSafe,
    scope: 'chat',
    defaultHotkey: 'escape',
    label: 'Stop Processing',
    description: 'Cancel the current agent task (double-press)',
  },
  'chat.cyclePermissionMode': {
    ...chat,
    defaultHotkey: 'shift+tab',
    label: 'Cycle Permission Mode',
    description: 'Switch between Explore, Ask, and Execute modes',
  },
  'chat.nextSearchMatch': { ...chat, inputSafe, repeats, defaultHotkey: 'mod+g', label: 'Next Search Match' },
  'chat.prevSearchMatch': { ...chat, inputSafe, repeats, defaultHotkey: 'mod+shift+g', label: 'Previous Search Match' },
} as const;

const isActionId = (id: string): id is ActionId => id in table;

export const getAction = (id: ActionId): ActionDefinition => ({ id, ...table[id] });

export const actionList: readonly ActionDefinition[] = Object.keys(table).filter(isActionId).map(getAction);

export const actionsByCategory: Readonly<Record<string, ActionDefinition[]>> = Object.fromEntries(
  actionList.map(({ category }) => [category, actionList.filter((action) => action.category === category)]),
);
