import type { Page } from 'playwright-core';

// The benchmarks use these functions too. They cannot import window-driver.ts, because it needs the types of the DOM,
// which the type check of the benchmarks does not include.

export const composer = (page: Page) => page.locator('main [role="textbox"][contenteditable]');

/** Waits until the message field belongs to this session, and the previous conversation has faded out. */
export async function untilShown(page: Page, sessionId: string): Promise<void> {
  await page.locator(`[data-draft-id="${sessionId}"]`).waitFor();
  await untilFadedOut(page);
}

/** After a switch, the previous conversation stays in the page for a moment, below the new session's title. */
export const untilFadedOut = (page: Page) => page.locator('.chat-leave').waitFor({ state: 'detached' });

export async function send(page: Page, text: string): Promise<void> {
  await composer(page).click(); // Clicks first, because a click waits until nothing covers the field.
  await composer(page).fill(text);
  await composer(page).press('Enter');
}
