/*
 * Operates sample entries of the playground in one browser page and checks what they display after
 * clicks, typed text and changed properties. The page opens once before the first test and closes
 * after the last, and each test picks its own entry with `show` before it acts. Console output
 * gathers in `logged` from before the page loads until the last test searches it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openPlayground, type Playground } from './playground-driver.ts';
import { escapeFrom } from './window-driver.ts';

let playground: Playground;
const logged: string[] = [];

beforeAll(async () => {
  playground = await openPlayground((page) => page.on('console', (line) => logged.push(line.text())));
});
afterAll(() => playground.stop());

const button = (name: string) => playground.preview.getByRole('button', { name, exact: true });
const text = (words: string) => playground.preview.getByText(words);

test('a simulated turn streams to its end, and a finished one updates when its intent is changed', async () => {
  await playground.show('TurnCard (Streaming Sim)', 'Long Content (Slow)');
  // This wait comes before the change of speed, because a fast simulation could end before the
  // text was seen.
  await text('Streaming...').waitFor();
  await playground.control('simulationSpeed').selectOption('fast');
  await button('Copy').waitFor();
  await text('suggest some improvements?').waitFor();

  await playground.show('TurnCard', 'Todo: Long List (12 items)');
  await text('Limiting sign-in attempts').waitFor();
  await playground.control('intent').fill('Another goal');
  await text('Another goal').waitFor();
});

test('a replay removes the answer and shows it again, in the mode that was chosen in the meantime', async () => {
  await playground.show('All Tool Types');
  await text('slack_send_message').waitFor();
  await button('Play').click();
  // The old answer has to be gone first. Otherwise it could satisfy the wait for the same text
  // below, and the replay would not be tested.
  await text('requested operations').waitFor({ state: 'detached' });
  await button('Informative').click();
  await text('requested operations').waitFor();
  // `count` looks once and does not wait, so it may only run after the answer is back.
  expect(await text('slack_send_message').count()).toBe(0);
  await button('Reset').click();
  await button('Play').waitFor();
});

test('an overlay opens at once, can be closed, and opens again with the variant that was chosen', async () => {
  const overlay = playground.page.getByRole('dialog');
  await playground.show('DataTableOverlay');
  await overlay.getByText('8 tools').waitFor();
  await escapeFrom(playground.page, 'dialog');
  await playground.show('DataTableOverlay', 'No Subtitle');
  await button('Open Data Table').click();
  await overlay.getByText('Configuration').first().waitFor();
  // The first variant contained "8 tools", so a count of zero shows that its content was replaced.
  expect(await overlay.getByText('8 tools').count()).toBe(0);
  await overlay.getByRole('button', { name: 'Close' }).click();
  await overlay.waitFor({ state: 'detached' });
});

test('the pages of the PDF can be turned', async () => {
  // Returns the whole canvas as text, so that two pages can be compared. `evaluate` fails if more
  // than one canvas is visible.
  const picture = () =>
    playground.preview.locator('canvas:visible').evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());
  await playground.show('PDF Document');
  await text('2 pages').waitFor();
  expect(await button('Prev').isDisabled()).toBe(true);
  const first = await picture();
  await button('Next').click();
  await text('2 / 2').waitFor();
  expect(await button('Next').isDisabled()).toBe(true);
  // The page label can change before the canvas is repainted, so the picture is polled.
  await expect.poll(async () => (await picture()) === first).toBe(false);
});

test('the table can be sorted in both directions, and filtered by its original values', async () => {
  const firstCell = () => playground.preview.locator('tbody td').first().textContent();
  await playground.show('Data Table', 'Sales Data');
  // The first click brings Africa to the top, the second reverses the order, and the third has to
  // restore the first row.
  for (const region of ['Africa', 'North America', 'Africa']) {
    await button('Revenue').click();
    await expect.poll(firstCell).toBe(region);
  }
  // "ASIA" is found regardless of case. "$" finds nothing, because it belongs to the displayed
  // amounts and not to the values. The message about that is itself in a table cell, so
  // `firstCell` can read it.
  for (const [filter, found] of [
    ['ASIA', 'Asia Pacific'],
    ['4200', 'North America'],
    ['$', 'No matching rows'],
  ] as const) {
    await playground.preview.getByRole('textbox').fill(filter);
    await expect.poll(firstCell).toBe(found);
  }
});

test('each heading folds its own section, and invalid JSON is shown unchanged', async () => {
  await playground.show('Markdown', 'Collapsible');
  await playground.preview.getByRole('heading', { name: 'Lists' }).click();
  await text('Flagged ones').waitFor({ state: 'hidden' });
  expect(await text('That is all of it.').isVisible()).toBe(true);

  await playground.show('MarkdownDatatableBlock');
  await text('$1,580,000').waitFor();
  await playground.control('code').fill('{ "columns": [');
  await text('{ "columns": [').waitFor();
});

test('a code typed into a sample form is not logged', async () => {
  await playground.show('Credentials - OAuth', 'Waiting for Code');
  await playground.preview.locator('input').fill('my-secret');
  await playground.page.keyboard.press('Enter');
  // Waits until the form has logged its line. Without this, the check below would also pass on a
  // log that is still empty.
  await expect.poll(() => logged.join('\n')).toContain('[Playground] Auth code:');
  expect(logged.join('\n')).not.toContain('my-secret');
});
