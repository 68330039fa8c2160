import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { caughtUp, composer, untilClosed } from './window-driver.ts';

/**
 * More than the number of focusable elements on any screen. After this many presses, the focus has passed all of them.
 */
const MOST_STOPS = 120;

/** A person who uses the window without a mouse. */
export class KeyboardUser {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key);
  }

  /** Inserts a text as an input method does. */
  write(text: string): Promise<void> {
    return this.page.keyboard.insertText(text);
  }

  /**
   * Waits until the control has the focus, without pressing a key. The application must have moved the focus itself.
   */
  async expectAt(control: Locator): Promise<void> {
    await expect.poll(() => hasFocus(control), { message: `The focus is not on ${control}` }).toBe(true);
  }

  /**
   * Presses the key until the control has the focus. If it never gets there, the error lists all elements that had the
   * focus.
   */
  async reach(control: Locator, key = 'Tab'): Promise<void> {
    await control.waitFor();
    const stops: string[] = [];
    while (!(await hasFocus(control))) {
      if (stops.length === MOST_STOPS) throw new Error(`${key} does not lead to ${control}: ${stops.join(' → ')}`);
      await this.press(key);
      stops.push(await this.#settledFocus());
    }
  }

  /** Moves the focus to the control, and presses Enter as soon as the control is enabled. */
  async use(control: Locator, key = 'Tab'): Promise<void> {
    await expect.poll(() => control.isEnabled()).toBe(true);
    await this.reach(control, key);
    await this.press('Enter');
  }

  /** Moves the focus to the field, and replaces its text. */
  async fill(field: Locator, text: string): Promise<void> {
    await this.reach(field);
    await this.press('ControlOrMeta+a');
    await this.write(text);
  }

  /** Selects an item in an open menu. Further names select items in its submenus. */
  async choose(...path: (string | RegExp)[]): Promise<void> {
    for (const name of path) await this.use(this.page.getByRole('menuitem', { name }), 'ArrowDown');
    await untilClosed(this.page, 'menu');
  }

  /**
   * Uses a control above the message field. Starts from the buttons below the field, because Shift+Tab in the field
   * itself changes the mode.
   */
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

  /** Waits for the card with this text and for the end of the agent's turn. Returns the card. */
  async readAnswer(hasText: string): Promise<Locator> {
    const card = this.page.locator('article', { hasText });
    await card.waitFor();
    await this.page.locator('[data-processing]').waitFor({ state: 'detached' });
    return card;
  }

  /**
   * Returns the name of the focused element. Waits first, because menus, lists and dialogs move the focus a moment
   * later.
   */
  async #settledFocus(): Promise<string> {
    await caughtUp(this.page);
    return this.page.evaluate(() => {
      const { tagName, ariaLabel, textContent } = document.activeElement ?? document.body;
      return (ariaLabel || textContent.trim() || tagName).slice(0, 20);
    });
  }
}

const hasFocus = (control: Locator) => control.evaluate((element) => element.matches(':focus'));
