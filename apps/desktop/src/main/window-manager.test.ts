/*
 * Drives a `WindowManager` through a test shell to check which window `focusOrCreateWindow` brings
 * forward, reopens or creates. Each test gets a new application and manager, while the config is
 * saved once for all. Tests that depend on the window state of an earlier run save it themselves
 * first.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { saveConfig } from '@zorva-agent/shared/config';
import { TestApplication } from '@zorva-agent/shell/test-application';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { Bridge } from './bridge.ts';
import { WindowManager } from './window-manager.ts';
import { saveWindowState } from './window-state.ts';

const first = { id: 'first', name: 'First', rootPath: join(homedir(), 'first'), createdAt: 1 };
const second = { ...first, id: 'second', name: 'Second' };
// Both workspaces must be in the config, because a former window is restored only if
// `hasWorkspace` finds its workspace.
saveConfig({ workspaces: [first, second], activeWorkspaceId: null, activeSessionId: null });
const bounds = { x: 120, y: 60, width: 900, height: 650 };

let windows: WindowManager;
let application: TestApplication;
beforeEach(async () => {
  application = await TestApplication.start();
  onTestFinished(() => application.end());
  windows = new WindowManager(application.shell, new Bridge(application.shell), () => {});
});

const stateOf = (pageId: number) => [windows.getWorkspaceForWindow(pageId), windows.getWindow(pageId)?.normalBounds];
/**
 * `newPages` gets an id for each load, so an id that occurs twice means that the page was loaded
 * again.
 */
const waitForPage = (id: number) => expect.poll(() => application.newPages).toContain(id);

test('a window that is closing is not brought forward, and a new one takes its place', async () => {
  const closing = windows.createWindow({ workspaceId: second.id, bounds });
  await waitForPage(closing.page.id);
  // The page is asked first, so the window stays in the manager with a `closeTimer`. That timer
  // excludes it from the search, but its workspace and bounds are still copied to the new window.
  closing.close();
  const next = windows.focusOrCreateWindow();
  expect(next).not.toBe(closing);
  expect(stateOf(next.page.id)).toEqual([second.id, bounds]);
  expect(windows.focusOrCreateWindow({ workspaceId: second.id })).toBe(next);

  // Must run before the fallback of 3000 ms destroys the window. Afterwards the roles are swapped:
  // `next` is closing and `closing` can be used again.
  windows.cancelClose(closing.page.id);
  next.close();
  expect(windows.focusOrCreateWindow()).toBe(closing);
});

test('a window whose page has not loaded loads it when the user looks for the window', async () => {
  const { page } = windows.createWindow({ workspaceId: second.id });
  await waitForPage(page.id);
  page.depart(); // as after repeated failures
  windows.focusOrCreateWindow();
  await expect.poll(() => application.newPages.filter((id) => id === page.id)).toHaveLength(2);
});

test('the window that was closed last is opened again as it was, and is saved for the next start', async () => {
  // Differs in workspace and in `x`, so the result shows that the window closed in this run wins
  // over the saved one.
  saveWindowState({ windows: [{ type: 'main', workspaceId: first.id, bounds: { ...bounds, x: 0 } }] });
  const closed = windows.createWindow({ workspaceId: second.id, bounds });
  // `lastFocusedWorkspaceId` is set by the focus event, which arrives later.
  await expect.poll(() => closed.hasFocus).toBe(true);
  closed.destroy();
  await expect.poll(() => windows.hasWindows()).toBe(false);
  expect(windows.getWindowState()).toMatchObject({
    windows: [{ workspaceId: second.id, bounds }],
    lastFocusedWorkspaceId: second.id,
  });
  expect(stateOf(windows.focusOrCreateWindow().page.id)).toEqual([second.id, bounds]);
});

test('a start that was hidden opens the window of the last run that had the focus', () => {
  const saved = [first, second].map(({ id }, at) => ({
    type: 'main' as const,
    workspaceId: id,
    bounds: { ...bounds, y: at },
  }));
  // The focused window is second in the list. Its `y` of 1 tells it from `windows[0]`, the
  // fallback, which has 0.
  saveWindowState({ windows: saved, lastFocusedWorkspaceId: second.id });
  expect(stateOf(windows.focusOrCreateWindow().page.id)).toEqual([second.id, { ...bounds, y: 1 }]);
});
