import { atom } from 'jotai';
import { describeLastTurn } from '../../shared/answers.ts';
import type { Session } from '../../shared/types.ts';
import { sessionMetaMapAtom } from './sessions.ts';
import { store } from './store.ts';

export const unreadCountAtom = atom(
  (get) => [...get(sessionMetaMapAtom).values()].filter(({ hasUnread, hidden }) => hasUnread && !hidden).length,
);

/**
 * Sends a notification of a finished turn to the main process. The main process decides whether to show it, because it
 * has the user's setting and knows which windows have the focus.
 */
export function showSessionNotification(session: Session): void {
  const { title, body } = describeLastTurn(session);
  window.appBridge
    .showNotification(title, body, session.workspaceId, session.id)
    .catch((error: unknown) => console.warn('[Notifications] Failed to notify:', error));
}

/** Shows the number of unread sessions on the application's icon, if notifications are enabled. */
export async function updateBadgeCount(): Promise<void> {
  try {
    const isEnabled = await window.appBridge.getNotificationsEnabled();
    await window.appBridge.updateBadgeCount(isEnabled ? store.get(unreadCountAtom) : 0);
  } catch (error) {
    console.warn('[Notifications] Failed to update the badge:', error);
  }
}
