import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Route } from '../src/shared/routes.ts';
import { untilFadedOut } from './sending.ts';

// Functions that the tests of the windows share.

export { composer, send, untilShown } from './sending.ts';

type Layer = 'menu' | 'dialog' | 'listbox';

export const row = (page: Page, sessionId: string) => page.locator(`[data-session-id="${sessionId}"]`);
export const routeOf = (page: Page) => page.evaluate(() => new URLSearchParams(location.search).get('route'));

/** Waits until the window has loaded its sessions and shows its view. */
export async function started(page: Page): Promise<Page> {
  await page.getByRole('button', { name: 'Zorva menu', includeHidden: true }).waitFor({ state: 'attached' });
  await page.locator('[data-slot="splash"]').waitFor({ state: 'detached' });
  return page;
}

/**
 * Waits until the page has finished deferred work, such as rendering, effects and moving the focus. On a busy machine,
 * a key press would otherwise arrive before that.
 */
export async function caughtUp(page: Page): Promise<void> {
  await page.evaluate(`scheduler.postTask(() => {}, { priority: 'background' })`);
}

/** Waits until all animations have ended, except endless ones. */
export async function settled(page: Page): Promise<void> {
  await caughtUp(page);
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .every(({ playState, effect }) => playState !== 'running' || effect?.getTiming().iterations === Infinity),
  );
}

/**
 * Waits until a menu, dialog or list has closed and has returned the focus. While it is closing, it still handles
 * Escape.
 */
export async function untilClosed(page: Page, role: Layer): Promise<void> {
  await page.getByRole(role, { includeHidden: true }).first().waitFor({ state: 'detached' });
  await caughtUp(page);
}

/**
 * Closes a menu, dialog or list with a single press of Escape. Waits first, because each of these is visible a moment
 * before it handles keys.
 */
export async function escapeFrom(page: Page, role: Layer): Promise<void> {
  await page.getByRole(role).first().waitFor();
  await caughtUp(page);
  await page.keyboard.press('Escape');
  await untilClosed(page, role);
}

/**
 * Navigates to a route. Resolves when its view has been rendered and the previous conversation has faded out. An action,
 * such as "action/new-session", may still be running then.
 */
export async function go(page: Page, route: Route): Promise<void> {
  await page.evaluate((detail) => window.dispatchEvent(new CustomEvent('zorva-agent-navigate', { detail })), { route });
  await caughtUp(page);
  await untilFadedOut(page);
}

export async function openWorkspace(page: Page, name: string): Promise<void> {
  const switcher = page.getByRole('button', { name: 'Select workspace' });
  await switcher.click();
  await page.getByRole('menuitem', { name }).click();
  await expect.poll(() => switcher.textContent()).toContain(name);
}

/** Returns the session as the main process has it. */
export const storedSession = (page: Page, sessionId: string) =>
  page.evaluate(async (id) => (await window.appBridge.getSessions()).find((session) => session.id === id), sessionId);
