import { atom } from 'jotai';
import { sessionMetaMapAtom } from './sessions.ts';
import { store } from './store.ts';

export const unreadCountAtom = atom(
  (get) => [...get(sessionMetaMapAtom).values()].filter(({ hasUnread, hidden }) => hasUnread && !hidden).length,
);

/** Shows the number of unread sessions on the application's icon, if notifications are enabled. */
export async function updateBadgeCount(): Promise<void> {
  try {
    const isEnabled = await window.appBridge.getNotificationsEnabled();
    await window.appBridge.updateBadgeCount(isEnabled ? store.get(unreadCountAtom) : 0);
  } catch (error) {
    console.warn('[Notifications] Failed to update the badge:', error);
  }
}
