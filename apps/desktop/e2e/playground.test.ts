/*
 * Shows each listed entry with each of its variants in both themes and gathers what goes wrong,
 * then operates single entries on the same page. The listeners set up in `beforeAll` and the
 * inspections made by `visit` add to one set of faults. The first test compares that set with an
 * empty list only at its end, so one run reports all the faults it found. Requests under way are
 * tracked too, so that a visit can wait for parts that arrive late.
 */
import type { Page, Request } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openPlayground, type Playground } from './playground-driver.ts';

let playground: Playground;
let page: Page;
/**
 * Stands in front of each fault, and is "start" until the first visit. `visit` changes it before
 * it presses a button, so an event that arrives late is listed under the next place.
 */
let place = 'start';
const faults = new Set<string>();
const loading = new Set<Request>();
const lines: string[] = [];
const fault = (what: string) => faults.add(`${place}: ${what}`);

beforeAll(async () => {
  playground = await openPlayground((tab) => {
    tab.on('pageerror', (error) => fault(`threw ${error.message}`));
    tab.on('console', (message) => {
      const text = message.text();
      lines.push(text);
      // If an error boundary catches an error, it only logs a warning. So some warnings count as errors too.
      if (message.type() === 'error' || /Render failed|^\[Playground\] Refused/.test(text)) fault(text);
    });
    tab.on('request', (request) => {
      // `URL` gives an empty host name for these addresses, so without this line they would be
      // reported as requests to another host.
      if (/^(?:blob:|data:)/.test(request.url())) return;
      if (new URL(request.url()).hostname !== '127.0.0.1') fault(`asked ${request.url()}`);
      // Ignores the script of a worker, because the page never reports it as finished.
      else if (!request.url().includes('worker')) loading.add(request);
    });
    tab.on('requestfinished', (request) => loading.delete(request));
    tab.on('requestfailed', (request) => {
      // A failed request has ended too. If it stayed in the set, `visit` would wait for it in
      // vain.
      loading.delete(request);
      const reason = request.failure()?.errorText;
      // The browser reports this reason when a request is cancelled, for example because the page
      // no longer needs the answer.
      if (reason !== 'net::ERR_ABORTED') fault(`${request.url()} failed with ${reason}`);
    });
  });
  page = playground.page;
});
// `playground` is still undefined if `beforeAll` failed.
afterAll(() => playground?.stop());

/**
 * Runs in the page. Presses the button, even if something covers it. Returns everything that is wrong after the page
 * has been painted.
 */
async function pressAndInspect(selector: string | null): Promise<string[]> {
  // Only the source text of the function reaches the page, so its helpers are defined inside it. A
  // name from the rest of the module, such as `fault`, would be unknown there.
  const frame = () => new Promise(requestAnimationFrame);
  const isBlank = () => {
    const preview = document.querySelector<HTMLElement>('[data-slot=preview]');
    // An entry without text still counts as displayed if one of these elements has a height. If
    // the preview itself is missing, the list is empty and the result is "blank".
    const shapes = [...(preview?.querySelectorAll('svg, img, canvas, iframe, input, li, [role=status]') ?? [])];
    return !preview?.innerText.trim() && !shapes.some((shape) => shape.getBoundingClientRect().height > 0);
  };
  if (selector) document.querySelector<HTMLElement>(selector)?.click();
  await frame();
  // Read one frame after the press, when the page has had time to mark the new button. A variant
  // that is marked as empty may leave the preview blank, so the loop does not wait for it.
  const meansBlank = document.querySelector('[data-is-empty=true][aria-pressed=true]') !== null;
  const deadline = Date.now() + 15_000;
  while (isBlank() && !meansBlank && Date.now() < deadline) await frame();

  const ids = [...document.querySelectorAll('[id]')].map(({ id }) => id);
  // `indexOf` finds the first position of an id. For a, b, a it returns 0 for the last item, which
  // is at 2, so "a" is reported once.
  const doubled = ids.filter((id, at) => ids.indexOf(id) !== at).map((id) => `the id ${id} is doubled`);
  return isBlank() && !meansBlank ? [...doubled, 'the preview is blank'] : doubled;
}

async function visit(name: string, selector: string): Promise<void> {
  place = name;
  let found = await page.evaluate(pressAndInspect, selector);
  // Checks again after parts that are loaded on demand have arrived.
  while (loading.size > 0) {
    await expect.poll(() => loading.size).toBe(0);
    // These findings replace the earlier ones, so a preview that was blank only during loading is
    // no fault. With `null`, nothing is pressed a second time. The loop repeats if new requests
    // have begun.
    found = await page.evaluate(pressAndInspect, null);
  }
  found.forEach(fault);
}

async function valuesOf(attribute: string): Promise<string[]> {
  const values = await page.evaluate(
    (name) => [...document.querySelectorAll(`[${name}]`)].map((button) => button.getAttribute(name) ?? ''),
    attribute,
  );
  // A button is looked up by its value, and the lookup returns the first match. With a doubled
  // value, the second button would never be pressed.
  for (const [at, value] of values.entries()) if (values.indexOf(value) !== at) fault(`${value} is listed twice`);
  return values;
}

test(
  'every entry is displayed with its defaults and with each variant, light and dark',
  { timeout: 480_000 },
  async () => {
    await playground.expandGroups();
    const entries = await valuesOf('data-entry');
    // Protects against an empty list, with which the loops below would do nothing and the test
    // would pass.
    expect(entries).toContain('message-gallery');

    for (const theme of ['Light', 'Dark']) {
      // An overlay from the previous entry may cover the button. `dispatchEvent` works all the
      // same, whereas `click` would wait until the button is free.
      await page.getByRole('group', { name: 'Theme' }).getByTitle(theme).dispatchEvent('click');
      await page.locator(`html.${theme.toLowerCase()}`).waitFor();
      for (const id of entries) {
        await visit(`${id} (${theme})`, `[data-entry=${JSON.stringify(id)}]`);
        // The variants are read after the visit to their entry, because the list depends on the
        // entry that is selected.
        for (const name of await valuesOf('data-variant-name')) {
          await visit(`${id}, ${name} (${theme})`, `[data-variant-name=${JSON.stringify(name)}]`);
        }
      }
    }
    expect([...faults]).toEqual([]);
  },
);

test('the message field accepts text, opens its menu, and keeps its text while a permission request is shown', async () => {
  const { preview, show } = playground;
  await show('Permission ↔ Input Toggle');
  const field = preview.getByLabel('メッセージ', { exact: true });
  // Sends the keys one by one, as typing does, whereas `fill` would insert the whole text at once.
  await field.pressSequentially('keep this /exec');
  await page.getByRole('option', { name: 'Execute' }).click();
  await preview.getByRole('button', { name: 'Execute' }).waitFor();

  await preview.getByRole('button', { name: 'Show Permission' }).click();
  await preview.getByRole('button', { name: '拒否' }).click();
  await preview.getByText('Input View').waitFor();
  // The chosen option has taken the place of "/exec". `trim` removes the space that stood before
  // it.
  expect((await field.innerText()).trim()).toBe('keep this');
});

test("a label's value can be edited, and the edit popover sends a message", async () => {
  const { preview, show } = playground;
  await show('Label Badge Row');
  await preview.getByRole('button', { name: /Sprint/ }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('Q2');
  await page.keyboard.press('Enter');
  await preview.getByRole('button', { name: /Q2/ }).waitFor();

  await show('EditPopover');
  await preview.getByRole('button', { name: 'Edit' }).click();
  const popover = page.getByRole('dialog', { name: 'Label Configuration' });
  await popover.getByLabel('メッセージ', { exact: true }).pressSequentially('Add one');
  await page.keyboard.press('Enter');
  // `lines` also holds the output of the earlier tests, so the newest match is taken. Until there
  // is one, the poll tries again.
  await expect.poll(() => lines.findLast((line) => line.includes('Send message to'))).toContain('Add one');
  await popover.getByRole('button', { name: '送信' }).waitFor();
  await page.keyboard.press('Escape');
  await popover.waitFor({ state: 'detached' });
});

test('a variant shows the state in its name, and an empty number field gets a valid value', async () => {
  const { preview, show, control } = playground;
  await show('ProcessingIndicator', 'Static at 30s');
  await preview.getByText('30s').waitFor();
  await control('cycleMs').fill('');
  await control('cycleMs').blur();
  // `inputValue` does not wait for a certain value, so the field must be corrected as soon as it
  // loses the focus.
  expect(await control('cycleMs').inputValue()).toBe('1000');
  await preview.getByText('30s').waitFor();

  await show('FreeFormInput');
  await control('currentModel').selectOption({ label: 'Opus 4.6' });
  await preview.getByText('Opus 4.6').waitFor();
  await control('placeholder').fill('Another invitation');
  await preview.getByText('Another invitation').waitFor();
});

test('the view is restored after a reload, and invalid stored values are replaced by the defaults', async () => {
  await playground.show('StatusMessage');
  await page.getByRole('button', { name: 'Hide variants' }).click();
  await page.locator('[data-resizes=both]').hover();
  await page.mouse.down();
  // The corner of the window is far beyond the smallest size, so the drag has to stop at 100 ×
  // 100.
  await page.mouse.move(0, 0);
  await page.mouse.up();
  await page.getByText('100 × 100').waitFor();
  await page.reload();
  await page.getByText('100 × 100').waitFor();
  // Both conditions must hold for the same element, so the entry is selected again and not merely
  // listed.
  await page.getByRole('button', { name: 'StatusMessage' }).and(page.locator('[aria-current=true]')).waitFor();
  await page.getByRole('button', { name: 'Show variants' }).waitFor();

  // The text is valid JSON, but its width is a string. Parsing therefore succeeds, and only a
  // check of the values themselves can reject it.
  await page.evaluate(() => Object.keys(localStorage).forEach((key) => localStorage.setItem(key, '{"width":"9"}')));
  await page.reload();
  await page.getByText('Select a component from the sidebar').waitFor();
  // The groups are closed again by default, so no entry is in the page until `show` opens them.
  expect(await page.locator('[data-entry]').count()).toBe(0);
  await playground.show('StatusMessage');
  await page.getByText('800 × 600').waitFor();
  await page.getByRole('button', { name: 'Hide variants' }).waitFor();
});
