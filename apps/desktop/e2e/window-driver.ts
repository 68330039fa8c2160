import type { Page } from 'playwright-core';
import type { Route } from '../src/shared/routes.ts';

// What the tests of a window's state and navigation do and look at, again and again.

export { composer, send, untilShown } from './sending.ts';

type Layer = 'menu' | 'dialog' | 'listbox';

export const row = (page: Page, sessionId: string) => page.locator(`[data-session-id="${sessionId}"]`);
export const routeOf = (page: Page) => page.evaluate(() => new URLSearchParams(location.search).get('route'));

/** Resolves when the window has its sessions and shows its view. */
export async function started(page: Page): Promise<Page> {
  await page.getByRole('button', { name: 'Zorva menu', includeHidden: true }).waitFor({ state: 'attached' });
  await page.locator('[data-slot="splash"]').waitFor({ state: 'detached' });
  return page;
}

/**
 * Resolves when the page has done what it had put off: drawing, effects, moves of the focus. On a busy machine a key
 * overtakes all that.
 */
export async function caughtUp(page: Page): Promise<void> {
  await page.evaluate(`scheduler.postTask(() => {}, { priority: 'background' })`);
}

/** Nothing fades or slides any more. What turns for ever does not count. */
export async function settled(page: Page): Promise<void> {
  await caughtUp(page);
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .every(({ playState, effect }) => playState !== 'running' || effect?.getTiming().iterations === Infinity),
  );
}

/** What closes keeps Escape for itself until it is gone. Then it gives the focus back, from wherever that is by now. */
export async function untilClosed(page: Page, role: Layer): Promise<void> {
  await page.getByRole(role, { includeHidden: true }).first().waitFor({ state: 'detached' });
  await caughtUp(page);
}

/** With one Escape. A layer is drawn a moment before it listens for the key. */
export async function escapeFrom(page: Page, role: Layer): Promise<void> {
  await page.getByRole(role).first().waitFor();
  await caughtUp(page);
  await page.keyboard.press('Escape');
  await untilClosed(page, role);
}

/** A view is drawn when this resolves. An action has only begun. */
export async function go(page: Page, route: Route): Promise<void> {
  await page.evaluate((detail) => window.dispatchEvent(new CustomEvent('zorva-agent-navigate', { detail })), { route });
  await caughtUp(page);
}

/** What the main process holds. */
export const storedSession = (page: Page, sessionId: string) =>
  page.evaluate(async (id) => (await window.appBridge.getSessions()).find((session) => session.id === id), sessionId);
