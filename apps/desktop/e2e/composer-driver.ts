import type { CDPSession, Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { RunningSample } from './sample-home.ts';
import { row, started, untilShown } from './window-driver.ts';

/** Uses the message field as a person does, including an input method and the clipboard. */
export class ComposerDriver {
  readonly page: Page;
  readonly field: Locator;
  readonly #sample: RunningSample;
  readonly #devTools: CDPSession;

  static async attach(sample: RunningSample): Promise<ComposerDriver> {
    const page = await started(await sample.application.onlyPage());
    return new ComposerDriver(sample, page, await page.context().newCDPSession(page));
  }

  private constructor(sample: RunningSample, page: Page, devTools: CDPSession) {
    this.#sample = sample;
    this.#devTools = devTools;
    this.page = page;
    this.field = page.locator('[role=textbox][aria-label=メッセージ]').last();
  }

  async visit(sessionId: string): Promise<void> {
    await row(this.page, sessionId).click();
    await untilShown(this.page, sessionId);
  }

  /**
   * Runs `act` while the main process is suspended. The main process receives the page's messages only after that, so
   * it cannot answer too early, even on a slow machine.
   */
  async whileMainProcessWaits(act: () => Promise<void>): Promise<void> {
    const { process } = this.#sample.application;
    process.kill('SIGSTOP');
    await act().finally(() => process.kill('SIGCONT'));
  }

  async clear(): Promise<void> {
    await this.field.click();
    await this.press('Control+a', 'Backspace');
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key);
  }

  type(text: string): Promise<void> {
    return this.page.keyboard.type(text);
  }

  /**
   * Simulates a word that is typed with an input method, such as "にほん", and is not confirmed yet. An empty text cancels
   * the word.
   */
  async compose(text: string): Promise<void> {
    await this.#devTools.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  }

  /** Presses a key that the input method handles. The page receives it with the key code 229. */
  async pressComposing(key: string, { withShift = false } = {}): Promise<void> {
    const event = { key, code: key, windowsVirtualKeyCode: 229, modifiers: withShift ? 8 : 0 };
    await this.#devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event });
  }

  async confirm(text: string): Promise<void> {
    await this.pressComposing('Enter');
    await this.#devTools.send('Input.insertText', { text });
  }

  pick(files: string[]): Promise<void> {
    return pickFiles(this.page, () => this.page.getByRole('button', { name: 'Attach Files' }).click(), files);
  }

  /**
   * Pastes or drops files or a text. The value for a file is its content, or a number of empty bytes. `beside` is a
   * text that is pasted together with the files.
   */
  async give(how: 'paste' | 'drop', data: string | Record<string, string | number>, beside?: string): Promise<void> {
    if (how === 'paste') await this.field.focus();
    await this.field.evaluate(
      (field, [type, given, text]) => {
        const transfer = new DataTransfer();
        if (text) {
          transfer.setData('text/plain', text);
          transfer.setData('text/html', `<b>${text}</b>`);
        }
        if (typeof given === 'string') transfer.setData('text/plain', given);
        else {
          for (const [name, content] of Object.entries(given)) {
            transfer.items.add(new File([typeof content === 'string' ? content : new Uint8Array(content)], name));
          }
        }
        const options = { bubbles: true, cancelable: true, clipboardData: transfer, dataTransfer: transfer };
        field.dispatchEvent(type === 'paste' ? new ClipboardEvent(type, options) : new DragEvent(type, options));
      },
      [how, data, beside] as const,
    );
  }

  async expectFocus(): Promise<void> {
    await this.field.and(this.page.locator(':focus')).waitFor();
  }

  /** Waits until the field shows this text. The label of a chip is written in angle brackets. */
  async expectShown(text: string): Promise<void> {
    const shown = () =>
      this.field.evaluate((field) =>
        [...field.childNodes]
          .map((node) => {
            if (!(node instanceof HTMLElement)) return node.textContent;
            return node.dataset.mention ? `<${node.querySelector('.truncate')?.textContent}>` : '\n';
          })
          .join('')
          .replace(/\n$/, '')
          .replaceAll('\u200B', ''),
      );
    await expect.poll(shown).toBe(text);
  }

  /** Returns the user's messages that contain this text, one for each request to the model. */
  asked(part: string): string[] {
    return this.#sample.provider.requests.flatMap(({ turn }) =>
      turn?.tools.length && turn.round === 0 && turn.userText.includes(part) ? [turn.userText] : [],
    );
  }

  async expectAsked(part: string): Promise<void> {
    await expect.poll(() => this.asked(part)).toHaveLength(1);
  }

  async untilIdle(): Promise<void> {
    await this.page.getByRole('button', { name: '送信' }).last().waitFor();
  }
}

/**
 * Selects files in the dialog that `open` opens. The driver's own function would pass copies of the files, which have
 * no path.
 */
export async function pickFiles(page: Page, open: () => Promise<void>, files: string[]): Promise<void> {
  await Promise.all([page.waitForEvent('filechooser'), open()]);
  const devTools = await page.context().newCDPSession(page);
  const { result } = await devTools.send('Runtime.evaluate', {
    expression: `document.querySelector('input[type=file]')`,
  });
  await devTools.send('DOM.setFileInputFiles', { objectId: result.objectId, files });
}
