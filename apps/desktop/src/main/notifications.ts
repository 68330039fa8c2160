import { getNotificationsEnabled, hasWorkspace } from '@zorva-agent/shared/config';
import { setLauncherBadge, type Shell } from '@zorva-agent/shell';
import { describeLastTurn } from '../shared/answers.ts';
import { IPC_CHANNELS } from '../shared/channels.ts';
import { application } from './application.ts';
import { mainLog } from './logger.ts';
import type { ManagedSession } from './sessions/session/managed-session.ts';
import type { WindowManager } from './window-manager.ts';

type NotifyingShell = Pick<Shell, 'notify' | 'withdrawNotification'>;

type FinishedSession = Pick<ManagedSession, 'id' | 'name' | 'hidden' | 'messages' | 'workspace'>;

/** The desktop's notifications, and the number on the application's icon. */
export class Notifications {
  readonly #shell: NotifyingShell;
  readonly #windows: WindowManager;
  /** The number of unread sessions in each workspace. The windows of the workspace report it. */
  readonly #unreadCounts = new Map<string, number>();
  #badgeCount = 0;

  constructor(shell: NotifyingShell, windows: WindowManager) {
    this.#shell = shell;
    this.#windows = windows;
  }

  /**
   * Shows a notification of a finished turn, unless the user works in a window of the workspace. Every window of the
   * workspace calls this for the same turn, so only the call of the oldest window counts.
   */
  async tellOfAnswer(pageId: number, title: string, body: string, workspaceId: string, sessionId: string) {
    const windows = this.#reachableWindows(workspaceId);
    const isWanted = windows[0]?.page.id === pageId && !windows.some(({ hasFocus }) => hasFocus);
    if (isWanted && getNotificationsEnabled()) await this.showNotification(title, body, workspaceId, sessionId);
  }

  /**
   * Shows a notification of a finished turn if the session's workspace has no window. Otherwise, its windows call
   * `tellOfAnswer`. Never fails.
   */
  async tellWithoutPage(session: FinishedSession): Promise<void> {
    const { id, workspace, hidden } = session;
    if (hidden || this.#reachableWindows(workspace.id).length > 0) return;
    const { title, body } = describeLastTurn(session);
    try {
      if (getNotificationsEnabled()) await this.showNotification(title, body, workspace.id, id);
    } catch (error) {
      mainLog.error('Failed to notify:', error);
    }
  }

  /**
   * Shows a notification. A click on it opens the session. If no session is given, the click only brings a window to
   * the front.
   */
  async showNotification(title: string, body: string, workspaceId = '', sessionId = ''): Promise<void> {
    await this.#shell.notify({ key: sessionId, title, body, action: '開く' }, () => this.#open(workspaceId, sessionId));
    mainLog.info('Notification shown:', { title, sessionId });
  }

  /** Removes the notification of a session, because the user is looking at the session now. Never fails. */
  async withdraw(sessionId: string): Promise<void> {
    try {
      await this.#shell.withdrawNotification(sessionId);
    } catch (error) {
      mainLog.error('Failed to withdraw a notification:', error);
    }
  }

  /** Shows the number of unread sessions on the application's icon, on Linux desktops that support this. Never fails. */
  async updateBadgeCount(workspaceId: string, unreadCount: number): Promise<void> {
    this.#unreadCounts.set(workspaceId, unreadCount);
    const shown = [...this.#unreadCounts].filter(([id]) => this.#windows.getAllWindowsForWorkspace(id).length > 0);
    const count = shown.reduce((sum, [, unread]) => sum + unread, 0);
    if (count === this.#badgeCount) return;
    this.#badgeCount = count;
    try {
      await setLauncherBadge(application.id, count);
    } catch (error) {
      mainLog.error('Failed to update badge count (Linux):', error);
    }
  }

  #reachableWindows(workspaceId: string) {
    return this.#windows.getAllWindowsForWorkspace(workspaceId).filter(({ page }) => page.isReachable);
  }

  #open(workspaceId: string, sessionId: string): void {
    mainLog.info('Notification clicked:', { workspaceId, sessionId });
    if (!hasWorkspace(workspaceId)) return void this.#windows.focusOrCreateWindow();
    const { page } = this.#windows.focusOrCreateWindow({ workspaceId });
    this.#windows.sendToPage(page.id, IPC_CHANNELS.NOTIFICATION_NAVIGATE, { workspaceId, sessionId });
  }
}
