import { realpath } from 'node:fs/promises';
import { DOCS_URL, VIEWER_URL } from '@zorva-agent/shared/branding';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import { getLoginItem, type EditCommand, type MessageBox } from '@zorva-agent/shell';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { PageFailure } from '../../shared/records.ts';
import { application } from '../application.ts';
import type { BridgePage } from '../bridge.ts';
import { rememberFolders } from '../chosen-folders.ts';
import { reportError } from '../crash-reports.ts';
import { setAutoLaunch } from '../tray.ts';
import { type FieldsOf, flag, getWorkspaceOrThrow, taking, text } from './arguments.ts';
import { ipcLog } from './replies.ts';
import type { Handlers, Services } from './types.ts';

const ZOOM = { step: 0.1, least: 0.5, most: 3 };

const pageFailure = z.object({
  message: text,
  stack: text.optional(),
  tags: z.record(text, text).optional(),
  extra: z.record(text, z.union([text, flag])).optional(),
} satisfies FieldsOf<PageFailure>);

/** Handles the requests for windows, for the application's menu, which the pages draw, and for the desktop. */
export function windowHandlers({ shell, windows, sessions, notifications, quit }: Services) {
  const windowOf = (page: BridgePage) => windows.getWindow(page.id);
  const edit = (command: EditCommand) => (page: BridgePage) => windowOf(page)?.page.edit(command);
  const zoom = (change: (factor: number) => number) => (page: BridgePage) =>
    windowOf(page)?.page.changeZoom((factor) => Math.min(ZOOM.most, Math.max(ZOOM.least, change(factor))));
  const confirm = async (page: BridgePage, box: Omit<MessageBox, 'buttons'>, yes: string) =>
    (await shell.ask(windowOf(page), { ...box, buttons: ['Cancel', yes], defaultButton: 0, cancelButton: 0 })) === 1;
  const updateBadge = (page: BridgePage, unreadCount: number) =>
    notifications.updateBadgeCount(windows.getWorkspaceForWindow(page.id) ?? '', unreadCount);

  return {
    [IPC_CHANNELS.GET_WINDOW_WORKSPACE]: (page) => {
      const workspaceId = windows.getWorkspaceForWindow(page.id);
      const workspace = workspaceId && getWorkspaceByNameOrId(workspaceId);
      if (workspace) sessions.setupConfigWatcher(workspace.rootPath, workspace.id);
      return workspaceId;
    },
    [IPC_CHANNELS.GET_WINDOW_MODE]: () => 'main',
    [IPC_CHANNELS.OPEN_WORKSPACE]: (_, workspaceId) => {
      windows.focusOrCreateWindow({ workspaceId: getWorkspaceOrThrow(workspaceId).id });
    },
    [IPC_CHANNELS.OPEN_SESSION_IN_NEW_WINDOW]: taking([text, text], (_, workspaceId, sessionId) => {
      const { page } = windows.focusOrCreateWindow({
        workspaceId: getWorkspaceOrThrow(workspaceId).id,
        newWindow: 'focused',
      });
      windows.sendToPage(page.id, IPC_CHANNELS.DEEP_LINK_NAVIGATE, { view: `allSessions/session/${sessionId}` });
    }),
    [IPC_CHANNELS.SWITCH_WORKSPACE]: (page, workspaceId) => {
      const { id, rootPath } = getWorkspaceOrThrow(workspaceId);
      windows.updateWindowWorkspace(page.id, id);
      sessions.setupConfigWatcher(rootPath, id);
    },
    [IPC_CHANNELS.CLOSE_WINDOW]: (page) => windowOf(page)?.close(),
    [IPC_CHANNELS.WINDOW_CONFIRM_CLOSE]: (page) => windowOf(page)?.destroy(),
    [IPC_CHANNELS.WINDOW_CANCEL_CLOSE]: (page) => windows.cancelClose(page.id),
    [IPC_CHANNELS.WINDOW_GET_FOCUS_STATE]: () => shell.focused !== null,
    // These two requests have no effect, because the browser draws the title bar and the icon in the dock.
    [IPC_CHANNELS.WINDOW_SET_TRAFFIC_LIGHTS]: () => {},
    [IPC_CHANNELS.BADGE_SET_ICON]: () => {},

    [IPC_CHANNELS.MENU_QUIT]: () => void quit(),
    [IPC_CHANNELS.MENU_NEW_WINDOW]: (page) => {
      if (windows.getWorkspaceForWindow(page.id))
        windows.focusOrCreateWindow({ newWindow: 'full', fromPageId: page.id });
    },
    [IPC_CHANNELS.MENU_MINIMIZE]: (page) => windowOf(page)?.minimize(),
    [IPC_CHANNELS.MENU_MAXIMIZE]: (page) => windowOf(page)?.toggleMaximize(),
    [IPC_CHANNELS.MENU_ZOOM_IN]: zoom((factor) => factor + ZOOM.step),
    [IPC_CHANNELS.MENU_ZOOM_OUT]: zoom((factor) => factor - ZOOM.step),
    [IPC_CHANNELS.MENU_ZOOM_RESET]: zoom(() => 1),
    [IPC_CHANNELS.MENU_TOGGLE_DEVTOOLS]: (page) => windowOf(page)?.page.toggleDevTools(),
    [IPC_CHANNELS.MENU_UNDO]: edit('undo'),
    [IPC_CHANNELS.MENU_REDO]: edit('redo'),
    [IPC_CHANNELS.MENU_CUT]: edit('cut'),
    [IPC_CHANNELS.MENU_COPY]: edit('copy'),
    [IPC_CHANNELS.MENU_PASTE]: edit('paste'),
    [IPC_CHANNELS.MENU_SELECT_ALL]: edit('selectAll'),

    [IPC_CHANNELS.OPEN_FOLDER_DIALOG]: async (page) => {
      const folder = await shell.chooseFolder(windowOf(page), 'Select Working Directory');
      if (folder) rememberFolders([folder, await realpath(folder).catch(() => undefined)]);
      return folder;
    },
    [IPC_CHANNELS.SHOW_LOGOUT_CONFIRMATION]: (page) => {
      const message = 'Are you sure you want to log out?';
      const detail = 'Keys, sign-ins and settings will be deleted, conversations stay. This cannot be undone.';
      return confirm(page, { title: 'Log Out', message, detail }, 'Log Out');
    },
    [IPC_CHANNELS.SHOW_DELETE_SESSION_CONFIRMATION]: taking([text], (page, name) => {
      const message = `Are you sure you want to delete: "${name}"?`;
      return confirm(
        page,
        { title: 'Delete Conversation', message, detail: 'This action cannot be undone.' },
        'Delete',
      );
    }),

    [IPC_CHANNELS.NOTIFICATION_SHOW]: taking([text, text, text, text], (_, ...texts) =>
      notifications.showNotification(...texts),
    ),
    [IPC_CHANNELS.BADGE_UPDATE]: taking([z.int()], updateBadge),
    [IPC_CHANNELS.BADGE_CLEAR]: (page) => updateBadge(page, 0),
    [IPC_CHANNELS.AUTO_LAUNCH_GET]: () => getLoginItem(application),
    [IPC_CHANNELS.AUTO_LAUNCH_SET]: taking([flag], async (_, isOn) => {
      await setAutoLaunch(isOn);
      windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
    }),
    [IPC_CHANNELS.GET_SYSTEM_THEME]: () => shell.isDark,
    [IPC_CHANNELS.GET_DOCS_URL]: () => DOCS_URL,
    [IPC_CHANNELS.CAN_SHARE]: () => VIEWER_URL !== '',
    [IPC_CHANNELS.REPORT_PAGE_FAILURE]: taking([pageFailure], (_, { message, stack, ...context }) =>
      reportError(Object.assign(new Error(message), stack && { stack }), context),
    ),
    [IPC_CHANNELS.IS_DEBUG_MODE]: () => !application.isPackaged,
    [IPC_CHANNELS.DEBUG_LOG]: (_, ...values) => ipcLog.info('A page:', ...values),
  } satisfies Partial<Handlers>;
}
