/*
 * Builds the content of the app menu, partly from entries written out here and partly from the
 * edit, view and window menus of the shared schema. Every clickable entry ends up in Entry, which
 * passes its command to the function in ChooseContext instead of running it. The surrounding menu
 * can thus decide when the command runs. Commands take three routes: a registered action, a method
 * of window.appBridge, or a plain function such as a navigation.
 */
import { useAtomValue } from 'jotai';
import {
  AppWindow,
  Bug,
  CircleQuestionMark,
  ClipboardPaste,
  Copy,
  Download,
  ExternalLink,
  Eye,
  Focus,
  Keyboard,
  LogOut,
  Maximize2,
  Minimize2,
  PanelLeft,
  Pencil,
  Redo2,
  RotateCcw,
  Scissors,
  Settings,
  TextSelect,
  Undo2,
  ZoomIn,
  ZoomOut,
} from 'lucide-react';
import { type ComponentType, createContext, type ReactNode, use } from 'react';
import { type ActionId, getHotkeyDisplay, useActionRegistry } from '@/actions/index.ts';
import { isDebugModeAtom } from '@/atoms/start-window.ts';
import { checkForUpdates, installUpdate } from '@/atoms/updates.ts';
import { Submenu } from '@/components/entities/menu-items.tsx';
import { SETTINGS_ICONS } from '@/components/icons/settings-icons.tsx';
import { SquarePenRounded } from '@/components/icons/square-pen-rounded.tsx';
import {
  DropdownMenuShortcut,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { useHasDocs } from '@/hooks/use-services.ts';
import { t } from '@/i18n/index.ts';
import { openDocs } from '@/lib/doc-links.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import { isMac } from '@/lib/platform.ts';
import {
  EDIT_MENU,
  getShortcutDisplay,
  type MenuItem,
  type MenuRole,
  SETTINGS_ITEMS,
  VIEW_MENU,
  WINDOW_MENU,
} from '../../../shared/menu-schema.ts';

/**
 * An icon is passed as a component, not as an element, so that the entry that renders it can set
 * its size.
 */
type Icon = ComponentType<{ className?: string }>;

/** Contains the function that runs the command of a chosen menu entry. */
export const ChooseContext = createContext((command: () => unknown): unknown => command());

/** The icons of the menu entries, by the names that the menu schema uses. */
const ICONS: Partial<Record<string, Icon>> = {
  AppWindow,
  ClipboardPaste,
  Copy,
  Eye,
  Focus,
  Maximize2,
  Minimize2,
  PanelLeft,
  Pencil,
  Redo2,
  RotateCcw,
  Scissors,
  TextSelect,
  Undo2,
  ZoomIn,
  ZoomOut,
};

/**
 * Maps each role of the schema to the appBridge method that carries it out. The satisfies clause
 * makes a role without a method a compile error, and as const keeps the exact method names, so
 * that indexing window.appBridge with them stays typed.
 */
const roleHandlers = {
  undo: 'menuUndo',
  redo: 'menuRedo',
  cut: 'menuCut',
  copy: 'menuCopy',
  paste: 'menuPaste',
  selectAll: 'menuSelectAll',
  zoomIn: 'menuZoomIn',
  zoomOut: 'menuZoomOut',
  resetZoom: 'menuZoomReset',
  minimize: 'menuMinimize',
  zoom: 'menuMaximize',
} as const satisfies Record<MenuRole, string>;

/**
 * The help link appears only if useHasDocs reports docs, and the debug submenu only in debug mode.
 * The other entries are always there.
 */
export function AppMenuEntries() {
  const isDebugMode = useAtomValue(isDebugModeAtom);
  const hasDocs = useHasDocs();
  return (
    <>
      <ActionEntry icon={SquarePenRounded} label="新しいチャット" action="app.newChat" />
      <ActionEntry icon={AppWindow} label={t((texts) => texts.appMenu.newWindow)} action="app.newWindow" />
      <StyledDropdownMenuSeparator />
      {[EDIT_MENU, VIEW_MENU, WINDOW_MENU].map(({ id, icon, label, items }) => {
        // The schema names its icons by string. A name that ICONS lacks gives undefined, and the
        // submenu then shows only its label.
        const Icon = ICONS[icon];
        return (
          <Submenu key={id} icon={Icon && <Icon />} name={label}>
            {items.map((item, index) => (
              <SchemaEntry key={index} item={item} />
            ))}
          </Submenu>
        );
      })}
      <StyledDropdownMenuSeparator />
      <Submenu icon={<Settings />} name="設定">
        <ActionEntry icon={Settings} label="設定..." action="app.settings" />
        <StyledDropdownMenuSeparator />
        {SETTINGS_ITEMS.map(({ id, label }) => (
          <Entry key={id} icon={SETTINGS_ICONS[id]} label={label} run={() => navigate(routes.view.settings(id))} />
        ))}
      </Submenu>
      <Submenu icon={<CircleQuestionMark />} name="ヘルプ">
        {hasDocs && <Entry icon={CircleQuestionMark} label="ヘルプ" hint={<ExternalLink />} run={() => openDocs()} />}
        <ActionEntry icon={Keyboard} label="キーボードショートカット" action="app.keyboardShortcuts" />
      </Submenu>
      {isDebugMode && (
        <Submenu icon={<Bug />} name="デバッグ">
          <Entry icon={Download} label="アップデートを確認" run={checkForUpdates} />
          <Entry icon={Download} label="アップデートをインストール" run={installUpdate} />
          <StyledDropdownMenuSeparator />
          <Entry
            icon={Bug}
            label="DevToolsを切り替え"
            hint={isMac ? '⌥⌘I' : 'Ctrl+Shift+I'}
            run={() => window.appBridge.menuToggleDevTools()}
          />
        </Submenu>
      )}
      <StyledDropdownMenuSeparator />
      <ActionEntry icon={LogOut} label="Tolvan Agentsを終了" action="app.quit" />
    </>
  );
}

/**
 * What an entry looks like, apart from its shortcut hint. SchemaEntry and ActionEntry spread it
 * straight into the entry they render.
 */
interface Look {
  icon?: Icon;
  label: string;
}

/**
 * Turns one item of the schema into a separator, an action or a role. The separator is handled
 * first, since it has no icon or label to read; what is left after the action check must have a
 * role.
 */
function SchemaEntry({ item }: { item: MenuItem }) {
  if (item.type === 'separator') return <StyledDropdownMenuSeparator />;
  const look = { icon: ICONS[item.icon], label: item.label };
  // The view prefix is added whichever of the three menus the item is in. An item with the id
  // toggleFocusMode becomes view.toggleFocusMode, the action that AppShell handles.
  if (item.type === 'action') return <ActionEntry {...look} action={`view.${item.id}`} />;
  // For the role undo, this looks up menuUndo and calls window.appBridge.menuUndo(). The lookup
  // happens when the command runs, not when the entry is rendered.
  return (
    <Entry {...look} hint={getShortcutDisplay(item, isMac)} run={() => window.appBridge[roleHandlers[item.role]]()} />
  );
}

/**
 * Both the shortcut shown and the command come from the same action id, so the hint belongs to the
 * action that the entry executes.
 */
function ActionEntry({ action, ...look }: Look & { action: ActionId }) {
  const { execute } = useActionRegistry();
  return <Entry {...look} hint={getHotkeyDisplay(action)} run={() => execute(action)} />;
}

/**
 * The one place where a menu item is rendered. The icon is renamed to a capital letter because JSX
 * treats lower-case tags as HTML elements.
 */
function Entry({ icon: Icon, label, hint, run }: Look & { hint?: ReactNode; run: () => unknown }) {
  // Without a provider, the context's default runs the command at once. Inside MenuButton the
  // command is only stored, and it runs after the menu has closed and the focus is back. Calling
  // run directly here would make Cut or Paste act while the focus is still in the menu.
  const choose = use(ChooseContext);
  return (
    <StyledDropdownMenuItem onSelect={() => choose(run)}>
      {Icon && <Icon className="size-3.5" />}
      {label}
      {hint && <DropdownMenuShortcut className="pl-6">{hint}</DropdownMenuShortcut>}
    </StyledDropdownMenuItem>
  );
}
