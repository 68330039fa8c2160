/*
 * Checks which events make the desktop show a notification, and which number reaches the
 * application's icon. The tests run the real class with a small fake shell and window manager.
 * They record what the class hands to the shell and compare that record with the expected texts or
 * counts.
 */
import type { Message } from '@zorva-agent/core';
import { setLauncherBadge, type Shell } from '@zorva-agent/shell';
import { expect, test, vi } from 'vitest';
import { Notifications } from './notifications.ts';
import { prepareConfig } from './sessions/agent/test-agents.ts';
import type { WindowManager } from './window-manager.ts';

// Vitest moves this call above the imports, so the class under test also receives the mocked
// function, whose recorded calls are read at the end of the badge test.
vi.mock('@zorva-agent/shell', () => ({ setLauncherBadge: vi.fn() }));

test("the icon's number counts the unread sessions of every workspace that a window shows", async () => {
  const shown = ['work', 'home'];
  const getAllWindowsForWorkspace = (id: string) => shown.filter((workspaceId) => workspaceId === id);
  const windows = { getAllWindowsForWorkspace } as unknown as WindowManager;
  const notifications = new Notifications({ notify: async () => {}, withdrawNotification: async () => {} }, windows);
  await notifications.updateBadgeCount('work', 2);
  await notifications.updateBadgeCount('home', 1);
  // Closes the last window of "home". Its count of 1 stays stored but is left out of the next sum,
  // so the numbers run 2, then 2 + 1 = 3, then 1.
  shown.pop();
  await notifications.updateBadgeCount('work', 1);
  expect(vi.mocked(setLauncherBadge).mock.calls.map(([, count]) => count)).toEqual([2, 3, 1]);
});

interface Case {
  /** The session's workspace has a window. */
  window?: { hasFocus: boolean; isReachable?: boolean };
  hidden?: boolean;
  /**
   * The messages that follow the user's "Count". Without them, the turn consists of `answer`.
   */
  turn?: Partial<Message>[];
  /**
   * The ids of permission requests. If they are given, the test reports only them and no finished
   * turn.
   */
  questions?: string[];
}

const answer: Partial<Message> = { role: 'assistant', content: '**Three** files ✅\n\nAll *pass*.' };

test.each<[string, Case, string[]]>([
  ['no window', {}, ['Three files All pass.']],
  ['a window without the focus', { window: { hasFocus: false } }, ['Three files All pass.']],
  ['a window that the user works in', { window: { hasFocus: true } }, []],
  ['a window whose page has crashed', { window: { hasFocus: true, isReachable: false } }, ['Three files All pass.']],
  ['a hidden session', { hidden: true }, []],
  ['a failed turn', { turn: [{ role: 'error', content: 'The disk is full' }] }, ['The disk is full']],
  [
    'a sign-in that waits',
    { turn: [answer, { role: 'auth-request', authStatus: 'pending', authSourceName: 'Forge' }] },
    ['Forge の認証を待っています。'],
  ],
  [
    'two questions, one of them repeated',
    { questions: ['one', 'one', 'two'] },
    ['エージェントが許可を待っています。', 'エージェントが許可を待っています。'],
  ],
  ['a question that the window shows', { questions: ['one'], window: { hasFocus: true } }, []],
])('the user is notified of: %s', async (_, { window, hidden, turn = [answer], questions }, expected) => {
  // A window counts as reachable unless the case says otherwise. Without a window the list is
  // empty.
  const shown = window ? [{ page: { isReachable: window.isReachable ?? true }, hasFocus: window.hasFocus }] : [];
  const windows = { getAllWindowsForWorkspace: () => shown } as unknown as WindowManager;
  const told: string[] = [];
  const notify: Shell['notify'] = async ({ title, body }) => void told.push(`${title}: ${body}`);
  const notifications = new Notifications({ notify, withdrawNotification: async () => {} }, windows);
  const earlier: Partial<Message>[] = [
    { role: 'assistant', content: 'Earlier' },
    { role: 'user', content: 'Count' },
  ];
  // The position serves as both id and time, so the messages are in order. The fields of a case
  // come last and can replace these values.
  const messages = [...earlier, ...turn].map((fields, id) => ({ id: `${id}`, timestamp: id, ...fields }) as Message);
  const workspace = { id: 'work', name: 'Work', rootPath: '/work', createdAt: 0 };
  const session = { id: 's', name: 'Files', hidden, messages, workspace };
  prepareConfig();
  if (!questions) await notifications.tellOf(session);
  // The reports run one after another. The second "one" has the same session and request id as the
  // first and is dropped, so three requests give two notifications.
  for (const requestId of questions ?? [])
    await notifications.tellOf(session, { sessionId: 's', requestId, toolName: 'Bash', description: 'Execute: ls' });
  expect(told).toEqual(expected.map((body) => `Files: ${body}`));
});
