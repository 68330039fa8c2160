import type { Page } from 'playwright-core';

// Apart from the window's driver, since the benchmarks use it too, and their type check knows no document.

export const composer = (page: Page) => page.locator('main [role="textbox"][contenteditable]');

export async function send(page: Page, text: string): Promise<void> {
  await composer(page).click(); // waits for what covers it to go
  await composer(page).fill(text);
  await composer(page).press('Enter');
}
