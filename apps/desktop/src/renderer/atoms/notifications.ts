import { stripMarkdown } from '@zorva-agent/ui/lib/strip-markdown.ts';
import { atom } from 'jotai';
import { findLastFinalMessage } from '@/event-processor/messages.ts';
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
export function showSessionNotification({ id, workspaceId, name, messages }: Session): void {
  const ofTurn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const told = findLastFinalMessage(ofTurn) ?? ofTurn.findLast(({ role }) => role === 'error');
  const body = previewOf(told?.content ?? '') || 'Tolvan Agents: 新しいメッセージがあります';
  window.appBridge
    .showNotification(name || 'New message', body, workspaceId, id)
    .catch((error: unknown) => console.warn('[Notifications] Failed to notify:', error));
}

/** Updates the number on the application's icon. */
export async function updateBadgeCount(): Promise<void> {
  try {
    const isEnabled = await window.appBridge.getNotificationsEnabled();
    await window.appBridge.updateBadgeCount(isEnabled ? store.get(unreadCountAtom) : 0);
  } catch (error) {
    console.warn('[Notifications] Failed to update the badge:', error);
  }
}

function previewOf(markdown: string): string {
  return stripMarkdown(markdown.slice(0, 200))
    .replace(/[\p{Emoji_Presentation}\p{Extended_Pictographic}]/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 100);
}
