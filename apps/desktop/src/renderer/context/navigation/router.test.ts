/*
 * Drives `followRoute` through the shared store with a stubbed bridge, and reads the result from
 * `shownSessionIdAtom`. The setup marks the sessions as loaded, because `followRoute` otherwise
 * only queues the route and nothing would be shown.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { shownSessionIdAtom } from '@/atoms/navigation.ts';
import { initializeSessions, sessionsLoadedAtom, windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { testSession as session } from '@/event-processor/test-session.ts';
import { routes } from '@/lib/navigate.ts';
import { followRoute } from './router.ts';

const open = (id: string) => followRoute(routes.view.allSessions(id));
const shown = () => store.get(shownSessionIdAtom);

beforeEach(() => {
  const getSessionMessages = async (id: string) => (id === 'deleted' ? null : session(id));
  vi.stubGlobal('appBridge', { getSessionMessages });
  store.set(windowWorkspaceIdAtom, 'w');
  initializeSessions([session('first'), session('second')]);
  store.set(sessionsLoadedAtom, true);
});

test('a session that the page does not have yet is loaded and shown', async () => {
  await open('second');
  await open('new');
  expect(shown()).toBe('new');
  await open('deleted');
  expect(shown()).not.toBe('deleted');
});

test('a session that is still loading does not replace the one that was opened later', async () => {
  // Deliberately not awaited: `new` is not in the list, so its view waits for the load. `second`
  // is known and appears synchronously, and the late load then finds that `requested` has changed.
  const opening = open('new');
  void open('second');
  expect(shown()).toBe('second');
  await opening;
  expect(shown()).toBe('second');
});
