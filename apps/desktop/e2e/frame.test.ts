import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startSample, type RunningSample } from './sample-home.ts';
import { composer, escapeFrom, go, routeOf, send, settled, started, storedSession } from './window-driver.ts';

// Tests the window's regions, the filter menu, and the settings that are stored for each workspace.

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample();
  page = await started(await sample.application.onlyPage());
  await page.setViewportSize({ width: 1400, height: 900 });
});
afterAll(() => sample.stop());

const region = (name: string) => page.locator(`[data-region="${name}"]`);
const widths = () =>
  page.locator('[data-region]').evaluateAll((all) => all.map((one) => Math.round(one.getBoundingClientRect().width)));
const listed = (on = page) =>
  on.locator('[data-session-id]').evaluateAll((rows) => rows.map((row) => row.dataset.sessionId));
const button = (name: string, on = page) => on.getByRole('button', { name, exact: true });
const focusedText = () => page.evaluate(() => document.activeElement?.textContent);

async function show(route: string, on = page): Promise<void> {
  await go(on, route);
  await expect.poll(() => routeOf(on)).toContain(route);
}

/** Presses a shortcut. Removes the focus first, because shortcuts do not work in text fields. */
async function hotkey(keys: string): Promise<void> {
  await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
  await page.keyboard.press(keys);
}

const dragEdge = (name: string, by: number) => drag(page.getByRole('separator', { name, exact: true }), by);

async function drag(edge: Locator, by: number): Promise<void> {
  await edge.hover();
  const box = await edge.boundingBox();
  if (!box) throw new Error('The edge is not drawn');
  await page.mouse.down();
  await page.mouse.move(box.x + box.width / 2 + by, 400, { steps: 4 });
  await page.mouse.up();
}

test.each([2, 3, 4])(
  'the smallest window shows a part of each of %d labels, and the name of the last one',
  async (count) => {
    await show('allSessions/session/cart');
    await page.setViewportSize({ width: 800, height: 600 });
    const setLabels = (labels: string[]) =>
      page.evaluate((ids) => window.appBridge.sessionCommand('cart', { type: 'setLabels', labels: ids }), labels);
    const before = (await storedSession(page, 'cart'))?.labels ?? [];
    await setLabels(['priority', 'development', 'automation', 'research'].slice(0, count));
    const visibleWidths = () =>
      page.locator('.chat-label-stack').evaluate((stack) => {
        const left = (element?: Element) => element?.getBoundingClientRect().left;
        const { right } = stack.getBoundingClientRect();
        const starts = [...stack.children].map((label) => Math.max(left(label) ?? 0, left(stack) ?? 0));
        return starts.map((start, index) => Math.round((starts[index + 1] ?? right) - start));
      });
    await expect.poll(async () => (await visibleWidths()).filter((width) => width >= 20).length).toBe(count);
    expect((await visibleWidths()).at(-1)).toBeGreaterThan(90); // enough for the last label's name
    await setLabels(before);
    await page.setViewportSize({ width: 1400, height: 900 });
  },
);

test('a text delta, a key in the composer and a move of an edge render no row of the sidebar or the list again', async () => {
  await show('allSessions/session/notice');
  sample.provider.use({ when: 'Count', reply: { text: 'word '.repeat(1000), pieces: 1000, delayMs: 200 } });
  await page.getByRole('heading', { name: '年末年始の配送のお知らせ' }).waitFor();
  await send(page, 'Count');
  const words = async () => (await page.locator('main').innerText()).split('word').length;
  await expect.poll(words).toBeGreaterThan(3);

  // React replaces the properties that it stores in an element whenever it renders the element. So a row with other
  // properties than before was rendered again.
  const rows = await page.evaluateHandle(() => {
    const propsOf = (row: Element) => Object.entries(row).find(([key]) => key.startsWith('__reactProps'))?.[1];
    const all = [...document.querySelectorAll('[data-row-id], [data-count], [data-session-id]')];
    const before = all.map(propsOf);
    return {
      watched: before.filter(Boolean).length,
      redrawn: () => all.filter((row, at) => propsOf(row) !== before[at]).map((row) => row.textContent),
    };
  });
  const wordsBefore = await words();
  await composer(page).pressSequentially('more');
  await dragEdge('リストの幅', 20);
  await dragEdge('リストの幅', -20);
  await expect.poll(words).toBeGreaterThan(wordsBefore);

  expect(await rows.evaluate(({ watched }) => watched)).toBeGreaterThan(30);
  expect(await rows.evaluate(({ redrawn }) => redrawn())).toEqual([]);
  await page.evaluate(() => window.appBridge.cancelProcessing('notice', true));
});

test('filters are set by keyboard, and kept for each view and workspace, also with two windows', async () => {
  await show('allSessions/session/cart');
  await button('チャットをフィルター').press('Enter');
  const field = page.getByPlaceholder('ステータスとラベルを検索...');
  await field.waitFor();
  await page.keyboard.type('content/');
  await field.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  await field.dispatchEvent('keydown', { key: 'ArrowDown', isComposing: true });
  expect(await page.locator('[data-filtered]').count()).toBe(0);
  expect(await page.getByRole('menuitem').first().getAttribute('aria-current')).toBe('true');
  await page.keyboard.press('Enter'); // Selects "Content", which includes "Writing" and "Research".
  await expect.poll(async () => (await listed()).toSorted()).toEqual(['notice', 'sales']);

  await field.fill('');
  for (const [key, reached] of [
    ['ArrowDown', 'Content'],
    ['ArrowRight', '含める'],
    ['ArrowDown', '除外'],
    ['Enter', '除外'],
  ] as const) {
    await page.keyboard.press(key);
    await expect.poll(focusedText).toBe(reached);
  }
  await expect.poll(listed).toEqual(['cart', 'images']);
  await escapeFrom(page, 'menu');

  const second = await sample.application.newPage(() => page.evaluate(() => window.appBridge.menuNewWindow()));
  await show('state/done', await started(second));
  await button('チャットをフィルター', second).click();
  await second.getByRole('menuitem', { name: 'ラベル' }).click();
  await second.getByRole('menuitem', { name: 'Priority' }).click();
  await expect.poll(() => listed(second)).toEqual([]);
  await second.keyboard.press('Escape');

  // The second window has stored a filter for this view. The first window did not see this change, and must not
  // overwrite it.
  await page.locator('[data-row-id="nav:flagged"]').click();
  await button('チャットをフィルター').click();
  await field.fill('完了');
  await page.keyboard.press('Enter');
  await expect.poll(listed).toEqual([]);
  await page.reload();
  await started(page);
  await show('state/done');
  await page.locator('[data-filtered]').waitFor();
  await show('allSessions');
  await expect.poll(listed).toEqual(['cart', 'images']);

  await show('allSessions', second);
  await second.getByRole('button', { name: 'Select workspace' }).click();
  await second.getByRole('menuitem', { name: 'プライベート' }).click();
  await expect
    .poll(() => second.getByRole('button', { name: 'Select workspace' }).textContent())
    .toContain('プライベート');
  expect(await second.locator('[data-filtered]').count()).toBe(0);
  await second.evaluate(() => void setTimeout(() => window.appBridge.confirmCloseWindow()));
  await sample.application.onlyPage();

  await button('チャットをフィルター').click();
  await button('Clear').click();
  await expect.poll(listed).toHaveLength(4);
  await page.getByRole('menuitem', { name: '検索' }).click();
  const search = page.locator('[data-focus-zone="session-list"] input');
  await expect.poll(() => search.and(page.locator(':focus')).count()).toBe(1);
  await page.locator('[data-row-id="nav:archived"]').click();
  await search.waitFor({ state: 'detached' });
});

test('a narrow window shows the right sidebar as a drawer, and a page without a session closes it', async () => {
  await show('allSessions/session/cart');
  await button('サイドバーを開く').click();
  await page.setViewportSize({ width: 1119, height: 800 });
  await expect.poll(widths).toEqual([220, 300, 316]);
  await page.setViewportSize({ width: 1120, height: 800 });
  await expect.poll(widths).toEqual([220, 240, 280]);
  await page.setViewportSize({ width: 1000, height: 800 });
  await region('drawer').waitFor();
  await settled(page);
  await page.mouse.click(100, 400);
  await region('drawer').waitFor({ state: 'detached' });

  await button('サイドバーを開く').press('Enter');
  await region('drawer').and(page.locator(':focus')).waitFor();
  await region('drawer').blur(); // Simulates that the focused element was removed.
  await page.keyboard.press('Escape');
  await region('drawer').waitFor({ state: 'detached' });

  // In the smallest window, the list cannot become wider, because the chat needs the space. So this drag has no effect,
  // and must not change the stored width.
  await page.setViewportSize({ width: 800, height: 600 });
  await expect.poll(widths).toEqual([180, 240]);
  await dragEdge('リストの幅', 30);

  // A zoomed window has no space for the sidebar, so the sidebar opens only on request.
  await page.setViewportSize({ width: 533, height: 400 });
  await expect.poll(widths).toEqual([0, 240]);
  await hotkey('ControlOrMeta+b');
  await expect.poll(widths).toEqual([180, 240]);
  await hotkey('ControlOrMeta+b');
  await page.setViewportSize({ width: 800, height: 600 });
  await expect.poll(widths).toEqual([180, 240]);

  // A window for a single session shows neither the sidebar nor the list, so there is space for the right sidebar as a
  // column.
  const address = page.url();
  await page.goto(`${address}&focused=true`);
  await button('サイドバーを開く').click();
  await expect.poll(widths).toEqual([0, 0, 300]);
  await button('サイドバーを閉じる').click();
  await page.goto(address);

  await page.setViewportSize({ width: 1400, height: 900 });
  await button('サイドバーを開く').click();
  await page.locator('[data-row-id="nav:skills"]').click();
  await page.locator('[data-row-id="nav:allSessions"]').click();
  await button('サイドバーを開く').waitFor();
  await expect.poll(widths).toEqual([220, 300, 0]);
});

test('closing a menu returns the focus to its button, with a focus ring only after keyboard use', async () => {
  await show('allSessions');
  const button = page.getByRole('button', { name: 'チャットをフィルター' });
  const focus = () =>
    button.evaluate((element) => [element === document.activeElement, element.matches(':focus-visible')]);
  await button.click();
  await page.getByText('ステータス', { exact: true }).last().waitFor();
  await page.mouse.click(600, 600);
  await expect.poll(focus).toEqual([true, false]);
  await button.press('Enter');
  await escapeFrom(page, 'dialog');
  await expect.poll(focus).toEqual([true, true]);
});

test('without a website for documentation or shared sessions, the buttons for them are hidden', async () => {
  await show('allSessions/session/cart');
  await page.getByRole('button', { name: 'カートの合計金額がずれる' }).first().waitFor();
  expect(await button('共有').count()).toBe(0);
  await show('sources/local');
  await button('ソースを追加').first().waitFor();
  expect(await button('詳しく見る').or(button('ヘルプとドキュメント')).count()).toBe(0);
});

test("dragging a table column's edge changes its width by the same distance", async () => {
  await show('settings/permissions');
  const header = page.getByRole('columnheader', { name: 'パターン' }).first();
  const width = () => header.evaluate((cell: HTMLElement) => cell.offsetWidth);
  const before = await width();
  await drag(header.locator('.cursor-col-resize'), 40);
  await expect.poll(async () => Math.abs((await width()) - before - 40)).toBeLessThan(3);
});

test('the widths and the visibility of regions survive a restart, and hidden regions never get the focus', async () => {
  await show('allSessions/session/cart');
  await button('サイドバーを開く').click();
  await expect.poll(widths).toEqual([220, 300, 300]);
  await dragEdge('サイドバーの幅', -150);
  await dragEdge('リストの幅', 50);
  await dragEdge('右サイドバーの幅', -400);
  await expect.poll(widths).toEqual([180, 350, 480]);

  await hotkey('ControlOrMeta+b');
  await expect.poll(widths).toEqual([0, 350, 480]);
  await hotkey('ControlOrMeta+.');
  await expect.poll(widths).toEqual([0, 0, 480]);
  for (const keys of ['ControlOrMeta+1', 'Tab', 'ControlOrMeta+2']) {
    await hotkey(keys);
    expect(await region('sidebar').or(region('navigator')).locator(':focus').count()).toBe(0);
  }

  await sample.restart();
  page = await started(await sample.application.onlyPage());
  await page.setViewportSize({ width: 1400, height: 900 });
  await page.getByRole('heading', { name: 'カートの合計金額がずれる' }).waitFor();
  await expect.poll(widths).toEqual([0, 0, 480]);
  await hotkey('ControlOrMeta+.');
  await hotkey('ControlOrMeta+b');
  await expect.poll(widths).toEqual([180, 350, 480]);
});
