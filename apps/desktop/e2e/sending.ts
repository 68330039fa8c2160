import type { Page } from 'playwright-core';

// Apart from the window's driver, since the benchmarks use it too, and their type check knows no document.

export const composer = (page: Page) => page.locator('main [role="textbox"][contenteditable]');

/** The composer is the session's, and the conversation before it has faded out. */
export async function untilShown(page: Page, sessionId: string): Promise<void> {
  await page.locator(`[data-draft-id="${sessionId}"]`).waitFor();
  await page.locator('.chat-leave').waitFor({ state: 'detached' });
}

export async function send(page: Page, text: string): Promise<void> {
  await composer(page).click(); // waits for what covers it to go
  await composer(page).fill(text);
  await composer(page).press('Enter');
}
