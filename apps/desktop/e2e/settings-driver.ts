/*
 * Helpers that operate the settings pages: they find controls by role and exact name, read stored
 * JSON, and wait where a plain click or check would come too early.
 */
import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { routes } from '../src/shared/routes.ts';
import type { SettingsSubpage } from '../src/shared/settings-pages.ts';
import { go, untilClosed } from './window-driver.ts';

export const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'));

export const openSettings = (page: Page, subpage: SettingsSubpage) => go(page, routes.view.settings(subpage));
export const section = (page: Page, name: string) => page.getByRole('region', { name, exact: true });
export const toggle = (page: Page, name: string) => page.getByRole('switch', { name, exact: true });
export const select = (within: Page | Locator, name: string) => within.getByRole('combobox', { name, exact: true });

export async function choose(trigger: Locator, label: string): Promise<void> {
  const page = trigger.page();
  await trigger.click();
  // The options are searched in the whole page, not inside the trigger. Waiting for the list to
  // close keeps it from catching the caller's next click.
  await page.getByRole('option').getByText(label, { exact: true }).first().click();
  await untilClosed(page, 'listbox');
}

/**
 * Runs `act`, and waits for a text that is visible only for a moment. An observer in the page watches for it, so that a
 * delay cannot make the test miss it.
 */
export async function flashes(page: Page, text: string, act: () => Promise<unknown>): Promise<void> {
  // The handle keeps `state` in the page, where the observer changes it. This must be finished
  // before `act` starts, or a quick message could pass unseen.
  const watch = await page.evaluateHandle((wanted) => {
    const state = { isSeen: false };
    const observer = new MutationObserver(() => {
      state.isSeen = document.body.textContent.includes(wanted);
      // Without this, the change that removes the message would set `isSeen` back to false.
      if (state.isSeen) observer.disconnect();
    });
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
    return state;
  }, text);
  await act();
  await expect.poll(() => watch.evaluate(({ isSeen }) => isSeen)).toBe(true);
}
