import type { Page } from 'playwright-core';
import type { Route } from '../src/shared/routes.ts';

// What the tests of a window's state and navigation do and look at, again and again.

export const composer = (page: Page) => page.locator('main [role="textbox"][contenteditable]');
export const row = (page: Page, sessionId: string) => page.locator(`[data-session-id="${sessionId}"]`);
export const routeOf = (page: Page) => page.evaluate(() => new URLSearchParams(location.search).get('route'));

/** Resolves when the window has its sessions and shows its view. */
export async function started(page: Page): Promise<Page> {
  await page.getByRole('button', { name: 'Zorva menu', includeHidden: true }).waitFor({ state: 'attached' });
  await page.locator('[data-slot="splash"]').waitFor({ state: 'detached' });
  return page;
}

export async function go(page: Page, route: Route): Promise<void> {
  await page.evaluate((detail) => window.dispatchEvent(new CustomEvent('zorva-agent-navigate', { detail })), { route });
}

export async function send(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press('Enter');
}

/** What the main process holds. */
export const storedSession = (page: Page, sessionId: string) =>
  page.evaluate(async (id) => (await window.appBridge.getSessions()).find((session) => session.id === id), sessionId);
