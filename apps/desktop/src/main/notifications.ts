import { getNotificationsEnabled, hasWorkspace } from '@zorva-agent/shared/config';
import { setLauncherBadge, type Shell } from '@zorva-agent/shell';
import { describeLastTurn } from '../shared/answers.ts';
import { IPC_CHANNELS } from '../shared/channels.ts';
import type { PermissionRequest } from '../shared/session-events.ts';
import { application } from './application.ts';
import { mainLog } from './logger.ts';
import type { ManagedSession } from './sessions/session/managed-session.ts';
import type { WindowManager } from './window-manager.ts';

type NotifyingShell = Pick<Shell, 'notify' | 'withdrawNotification'>;

type ReportedSession = Pick<ManagedSession, 'id' | 'name' | 'hidden' | 'messages' | 'workspace'>;

/** The desktop's notifications, and the number on the application's icon. */
export class Notifications {
  readonly #shell: NotifyingShell;
  readonly #windows: WindowManager;
  /** The number of unread sessions in each workspace. The windows of the workspace report it. */
  readonly #unreadCounts = new Map<string, number>();
  #badgeCount = 0;
  /** The permission requests that were already reported. Each entry has the ids of the session and the request. */
  readonly #questions = new Set<string>();

  constructor(shell: NotifyingShell, windows: WindowManager) {
    this.#shell = shell;
    this.#windows = windows;
  }

  /**
   * Shows a notification when a session has finished its turn, or when its agent asks for a permission. The user gets no
   * notification while working in a window of the workspace, because the session list shows the same. Never fails.
   */
  async tellOf(
    { id, name, workspace, hidden, messages }: ReportedSession,
    question?: PermissionRequest,
  ): Promise<void> {
    if (question && !this.#isNew(question)) return;
    const windows = this.#windows.getAllWindowsForWorkspace(workspace.id);
    if (hidden || windows.some(({ page, hasFocus }) => hasFocus && page.isReachable)) return;
    const body = question ? 'エージェントが許可を待っています。' : describeLastTurn(messages);
    try {
      if (getNotificationsEnabled()) await this.showNotification(name || 'New message', body, workspace.id, id);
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

  /** Returns false if the question was reported before. Agents repeat their open questions for each new window. */
  #isNew({ sessionId, requestId }: PermissionRequest): boolean {
    const key = `${sessionId} ${requestId}`;
    if (this.#questions.has(key)) return false;
    this.#questions.add(key);
    return true;
  }

  #open(workspaceId: string, sessionId: string): void {
    mainLog.info('Notification clicked:', { workspaceId, sessionId });
    if (!hasWorkspace(workspaceId)) return void this.#windows.focusOrCreateWindow();
    const { page } = this.#windows.focusOrCreateWindow({ workspaceId });
    this.#windows.sendToPage(page.id, IPC_CHANNELS.NOTIFICATION_NAVIGATE, { workspaceId, sessionId });
  }
}
