import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { caughtUp, composer, untilClosed } from './window-driver.ts';

/** More stops than any screen has: whoever has passed so many has been all the way round. */
const MOST_STOPS = 120;

/** Somebody at a window who has no mouse. */
export class KeyboardUser {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key);
  }

  /** As an input method hands over a finished text. */
  write(text: string): Promise<void> {
    return this.page.keyboard.insertText(text);
  }

  /** Without a key: the application itself has to put the focus there. */
  async expectAt(control: Locator): Promise<void> {
    await expect.poll(() => hasFocus(control), { message: `The focus is not on ${control}` }).toBe(true);
  }

  /** Presses the key until the control has the focus. Fails with the stops on the way if it never gets it. */
  async reach(control: Locator, key = 'Tab'): Promise<void> {
    await control.waitFor();
    const stops: string[] = [];
    while (!(await hasFocus(control))) {
      if (stops.length === MOST_STOPS) throw new Error(`${key} does not lead to ${control}: ${stops.join(' → ')}`);
      await this.press(key);
      stops.push(await this.#settledFocus());
    }
  }

  /** Goes to the control, and presses Enter once it takes that. */
  async use(control: Locator, key = 'Tab'): Promise<void> {
    await expect.poll(() => control.isEnabled()).toBe(true);
    await this.reach(control, key);
    await this.press('Enter');
  }

  /** Goes to the field, and replaces what it holds. */
  async fill(field: Locator, text: string): Promise<void> {
    await this.reach(field);
    await this.press('ControlOrMeta+a');
    await this.write(text);
  }

  /** In the menu that is open, or about to open. */
  async choose(...path: (string | RegExp)[]): Promise<void> {
    for (const name of path) await this.use(this.page.getByRole('menuitem', { name }), 'ArrowDown');
    await untilClosed(this.page, 'menu');
  }

  /** In the composer, Shift+Tab changes the mode: the way up to the conversation starts from the buttons below it. */
  async useAbove(control: Locator): Promise<void> {
    await this.reach(this.page.getByRole('button', { name: 'Attach Files' }));
    await this.use(control, 'Shift+Tab');
  }

  async newSession(): Promise<void> {
    await this.press('ControlOrMeta+n');
    await this.page.getByRole('heading', { name: 'New chat' }).waitFor();
    await this.expectAt(composer(this.page));
  }

  async openFromList(row: Locator): Promise<void> {
    await row.waitFor();
    await this.press('ControlOrMeta+2', 'Home');
    await this.reach(row.getByRole('gridcell').first(), 'ArrowDown');
    await this.page.locator(`[data-draft-id="${await row.getAttribute('data-session-id')}"]`).waitFor();
  }

  async say(text: string): Promise<void> {
    await this.reach(composer(this.page));
    await this.write(text);
    await this.press('Enter');
  }

  /** The card with this text, once the agent has ended its turn. */
  async readAnswer(hasText: string): Promise<Locator> {
    const card = this.page.locator('article', { hasText });
    await card.waitFor();
    await this.page.locator('[data-processing]').waitFor({ state: 'detached' });
    return card;
  }

  /** Menus, lists and dialogs move the focus a task later. */
  async #settledFocus(): Promise<string> {
    await caughtUp(this.page);
    return this.page.evaluate(() => {
      const { tagName, ariaLabel, textContent } = document.activeElement ?? document.body;
      return (ariaLabel || textContent.trim() || tagName).slice(0, 20);
    });
  }
}

const hasFocus = (control: Locator) => control.evaluate((element) => element.matches(':focus'));
