/*
 * These tests check which toasts the update code shows. The toast functions are replaced by
 * recorders that keep only the title, and each test stubs the `appBridge` that the code calls. One
 * test drives the listener that the mounted atom registers, the other calls the manual check
 * directly.
 */
import { toast } from 'sonner';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UpdateInfo } from '../../shared/types.ts';
import { store } from './store.ts';
import { checkForUpdates, updateInfoAtom } from './updates.ts';

const idle: UpdateInfo = {
  available: false,
  currentVersion: '1',
  latestVersion: null,
  downloadState: 'idle',
  downloadProgress: 0,
};
const ready = (latestVersion: string): UpdateInfo => ({
  ...idle,
  available: true,
  latestVersion,
  downloadState: 'ready',
});

const toasts: unknown[] = [];
beforeEach(() => {
  toasts.length = 0;
  vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const kind of ['info', 'success', 'error'] as const) {
    vi.spyOn(toast, kind).mockImplementation((title) => toasts.push(title));
  }
});

test('an update that is ready is announced once, and a dismissed one is not announced', async () => {
  let tell = (_: UpdateInfo) => {};
  vi.stubGlobal('appBridge', {
    getUpdateInfo: async () => ready('2'),
    getDismissedUpdateVersion: async () => '2',
    onUpdateAvailable: (listener: typeof tell) => ((tell = listener), () => {}),
    onUpdateDownloadProgress: () => () => {},
  });
  // Mounting the atom runs its `onMount`, which assigns `tell`. Before this line, `tell` does
  // nothing.
  onTestFinished(store.sub(updateInfoAtom, () => {}));
  for (const version of ['3', '3', '4']) tell(ready(version));
  await expect.poll(() => toasts).toEqual(['Update v3 ready', 'Update v4 ready']);
});

// The error case also has `available: false`, so the error state must be tested before the answer
// that the app is up to date, or the wrong toast would appear.
test.each<[UpdateInfo, string]>([
  [idle, "You're up to date"],
  [ready('2'), 'Update v2 ready'],
  [{ ...idle, downloadState: 'error' }, 'Failed to check for updates'],
])('a check by hand has one answer: %#', async (info, title) => {
  vi.stubGlobal('appBridge', { checkForUpdates: async () => info });
  await checkForUpdates();
  expect(toasts).toEqual([title]);
});
