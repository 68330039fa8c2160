import { setLauncherBadge } from '@zorva-agent/shell';
import { expect, test, vi } from 'vitest';
import { Notifications } from './notifications.ts';
import type { WindowManager } from './window-manager.ts';

vi.mock('@zorva-agent/shell', () => ({ setLauncherBadge: vi.fn() }));

test("the icon's number counts the unread sessions of every workspace that a window shows", async () => {
  const shown = ['work', 'home'];
  const getAllWindowsForWorkspace = (id: string) => shown.filter((workspaceId) => workspaceId === id);
  const windows = { getAllWindowsForWorkspace } as unknown as WindowManager;
  const notifications = new Notifications({ notify: async () => {}, withdrawNotification: async () => {} }, windows);
  await notifications.updateBadgeCount('work', 2);
  await notifications.updateBadgeCount('home', 1);
  shown.pop();
  await notifications.updateBadgeCount('work', 1);
  expect(vi.mocked(setLauncherBadge).mock.calls.map(([, count]) => count)).toEqual([2, 3, 1]);
});
