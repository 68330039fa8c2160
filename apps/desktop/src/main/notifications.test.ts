import type { Message } from '@zorva-agent/core';
import { setLauncherBadge, type Shell } from '@zorva-agent/shell';
import { expect, test, vi } from 'vitest';
import { Notifications } from './notifications.ts';
import { prepareConfig } from './sessions/agent/test-agents.ts';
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

test.each<[string, { isReachable?: boolean; hidden?: boolean }, string[]]>([
  ['a workspace without a window', {}, ['Files: Three files']],
  ['a workspace whose page has crashed', { isReachable: false }, ['Files: Three files']],
  ['a workspace whose page reports it', { isReachable: true }, []],
  ['a hidden session', { hidden: true }, []],
])('the end of a turn is reported where no page does it: %s', async (_, { isReachable, hidden }, expected) => {
  const shown = isReachable === undefined ? [] : [{ page: { isReachable } }];
  const windows = { getAllWindowsForWorkspace: () => shown } as unknown as WindowManager;
  const told: string[] = [];
  const notify: Shell['notify'] = async ({ title, body }) => void told.push(`${title}: ${body}`);
  const notifications = new Notifications({ notify, withdrawNotification: async () => {} }, windows);
  const messages: Message[] = [
    { id: 'q', role: 'user', content: 'Count', timestamp: 1 },
    { id: 'a', role: 'assistant', content: '**Three** files', timestamp: 2 },
  ];
  const workspace = { id: 'work', name: 'Work', rootPath: '/work', createdAt: 0 };
  prepareConfig();
  await notifications.tellWithoutPage({ id: 's', name: 'Files', hidden, messages, workspace });
  expect(told).toEqual(expected);
});
