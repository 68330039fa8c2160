/*
 * Drives one running sample application with real keys and clicks, and checks where the focus and
 * the typed text end up and how many sessions exist. One application and one page serve all tests,
 * so the mode of the session cart, new sessions and running turns carry over from one test to the
 * next. Before each test only the window size, the route and the message field are set again.
 * Several tests therefore undo other changes themselves: they cancel a turn, show the session list
 * again or close extra windows.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startSample, type RunningSample } from './sample-home.ts';
import { caughtUp, composer, escapeFrom, go, routeOf, started, storedSession, untilClosed } from './window-driver.ts';

// Tests that each key and each click has only one effect. An open menu or dialog receives a key first, and typed text
// goes to the focused field.

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample();
  page = await started(await sample.application.onlyPage());
});
afterAll(() => sample.stop());
// The last test narrows the window and others leave text in the field. Without this reset, that
// text would be part of the next exact comparison.
beforeEach(async () => {
  await page.setViewportSize({ width: 1400, height: 900 });
  await go(page, 'allSessions/session/cart');
  await composer(page).click();
  await composer(page).fill('');
});

/**
 * Without exact, a name also matches as part of a longer name.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const sessionCount = () => page.evaluate(async () => (await window.appBridge.getSessions()).length);
const typed = () => composer(page).textContent();

/**
 * Sends the keys directly one after the other and waits only after the last. A check that nothing
 * happened needs this wait, because it would otherwise pass before the window has reacted.
 */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
  await caughtUp(page);
}

/** Holds the key until the keyboard repeats it. */
async function hold(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.down(key);
  // A further down of a key that is already down arrives as a repeated keydown. For Shift and Tab,
  // the page gets Shift down, Tab down, two repeats of Tab, then Tab up and Shift up.
  for (let time = 0; time < 2; time++) await page.keyboard.down(keys.at(-1) ?? '');
  for (const key of keys.toReversed()) await page.keyboard.up(key);
  await caughtUp(page);
}

test('Escape closes what is open before it reaches the working agent', async () => {
  // The void drops the promise, so evaluate returns at once and does not wait for the outcome of
  // the message. The stop button then shows that the turn is running.
  await page.evaluate(() => void window.appBridge.sendMessage('cart', '!hang'));
  await button('停止').waitFor();
  const warning = page.getByText('again to interrupt');
  const search = page.getByLabel('セッションを検索');
  const status = page.locator('[data-row-id="nav:state:todo"]');

  await page.keyboard.type('@');
  await page.locator('[data-inline-menu]').waitFor();
  await press('Escape');
  await page.locator('[data-inline-menu]').waitFor({ state: 'detached' });
  expect(await warning.count()).toBe(0);

  await press('ControlOrMeta+f');
  await search.and(page.locator(':focus')).waitFor();
  await press('Escape');
  // Escape takes the focus out of the search but leaves it open, so its own button has to close
  // it.
  expect([await search.and(page.locator(':focus')).count(), await warning.count()]).toEqual([0, 0]);
  await button('検索を閉じる').click();

  await status.press('Space');
  await page.locator('[data-dragging]').waitFor();
  await caughtUp(page);
  await press('Escape');
  await page.locator('[data-dragging]').waitFor({ state: 'detached' });
  expect(await warning.count()).toBe(0);

  // Nothing is open any more, so this Escape reaches the agent. It only brings up the warning and
  // the turn goes on, which is why the test cancels it at the end.
  await press('Escape');
  await warning.waitFor();
  await page.evaluate(() => window.appBridge.cancelProcessing('cart', true));
});

test('text that is typed after picking up a status to move it goes to the message field', async () => {
  const status = page.locator('[data-row-id="nav:state:todo"]');
  const lifted = page.locator('[data-dragging]');
  // The text is typed after each of the two ways to leave, and the field is not emptied in
  // between, so it must be there twice. It contains spaces because Space is also the key that
  // picks up the status.
  for (const leave of [() => composer(page).click(), () => press('ControlOrMeta+3')]) {
    await status.press('Space');
    await lifted.waitFor();
    await leave();
    await lifted.waitFor({ state: 'detached' });
    await page.keyboard.type('Two words ');
  }
  expect((await typed())?.trim()).toBe('Two words Two words');
});

test('the search does not open if the session list is hidden', async () => {
  await press('ControlOrMeta+.', 'ControlOrMeta+f');
  await page.keyboard.type('Still here');
  // By default, getByRole skips hidden elements. A search that had opened inside the hidden list
  // would go unnoticed without includeHidden.
  expect([await typed(), await page.getByRole('search', { includeHidden: true }).count()]).toEqual(['Still here', 0]);
  await press('ControlOrMeta+.');
});

test('a held key changes the mode once, and a held key or a double click creates one session', async () => {
  // The page gets three keydowns of Tab here. If each counted, the mode would move on three steps
  // instead of one.
  await hold('Shift', 'Tab');
  expect(await storedSession(page, 'cart')).toMatchObject({ permissionMode: 'allow-all' });

  const before = await sessionCount();
  await hold('ControlOrMeta', 'n');
  await expect.poll(sessionCount).toBe(before + 1);
  await button('新しいセッション').dblclick();
  // Waiting directly for the exact number would pass as soon as the first session exists, even if
  // a second one followed. So this waits for growth, lets the window catch up, and then compares.
  // From 5 sessions, the count goes to 6, 7 and 8 in this test.
  await expect.poll(sessionCount).toBeGreaterThan(before + 1);
  await caughtUp(page);
  expect(await sessionCount()).toBe(before + 2);
  await button('新しいセッション').focus();
  await hold('Enter');
  await expect.poll(sessionCount).toBeGreaterThan(before + 2);
  await caughtUp(page);
  expect(await sessionCount()).toBe(before + 3);
});

test('in a new or reloaded window, typed text goes to the message field, unless a question is open', async () => {
  const { application } = sample;
  // Does not click into the field first, because the window itself must have put the focus there.
  const typeInto = async (window: Page, text: string) => {
    await composer(window).and(window.locator(':focus')).waitFor();
    await window.keyboard.type(text);
    await expect.poll(() => composer(window).textContent()).toBe(text);
    await composer(window).fill('');
  };
  await page.reload();
  await typeInto(await started(page), 'After a reload');

  const empty = await application.newPage(() => page.evaluate(() => window.appBridge.menuNewWindow()));
  await go(await started(empty), 'action/new-session');
  await empty.getByRole('heading', { name: 'New chat' }).waitFor();
  await empty.reload();
  await typeInto(await started(empty), 'In an empty session');
  await empty.close({ runBeforeUnload: true });
  // With runBeforeUnload, close does not wait until the page is gone, so the number of windows is
  // awaited separately.
  await application.waitForPages(1);

  const asking = await application.newPage(() =>
    application.startAgain('tolvanrudozivori://action/delete-session/cart?window=full'),
  );
  await started(asking);
  await asking.getByRole('alertdialog').locator(':focus').waitFor();
  await caughtUp(asking);
  await asking.keyboard.type('Lost');
  expect(await composer(asking).textContent()).toBe('');
  // Escape declines the deletion, so the session cart still exists for the following tests.
  await asking.keyboard.press('Escape');
  await typeInto(asking, 'After the question');
  await asking.close({ runBeforeUnload: true });
  await application.waitForPages(1);
});

test('after a menu of the toolbar or a dialog, the composer has the focus', async () => {
  const toolbar = page.locator('form[data-draft-id]');
  const hasFocus = () => composer(page).and(page.locator(':focus')).waitFor();
  for (const name of [/モデル/, 'Choose Sources', 'shop']) {
    await toolbar.getByRole('button', { name }).click();
    await page.locator('[data-slot=popover-content], [role=menu]').waitFor();
    await press('Escape');
    await hasFocus();
  }
  // The wait starts before the click, or the event could be missed. Playwright then intercepts the
  // file dialog, so nobody can cancel it, and the cancel event is dispatched by hand.
  const opened = page.waitForEvent('filechooser');
  await toolbar.getByRole('button', { name: 'Attach Files' }).click();
  await opened;
  await page.evaluate(() => document.querySelector('input[type=file]')?.dispatchEvent(new Event('cancel')));
  await hasFocus();

  await page.locator('button[aria-haspopup=menu]', { hasText: 'カートの合計金額' }).click();
  await page.getByRole('menuitem', { name: '名前を変更' }).click();
  await page.getByPlaceholder('セッション名を入力...').and(page.locator(':focus')).waitFor();
  await press('Escape');
  await hasFocus();
});

test('after a click on a control around the message field, typing goes on in the field', async () => {
  await page.evaluate(() => void window.appBridge.sendMessage('cart', '!hang'));
  // Each step types one letter, so a letter that is missing from the final text names the control
  // that kept the focus. The field turns the first letter into a capital, which makes a to h into
  // Abcdefgh.
  const after = async (words: string, click: () => Promise<void>) => {
    await click();
    await composer(page).and(page.locator(':focus')).waitFor();
    await page.keyboard.type(words);
  };
  // A pasted text of 101 lines becomes an attachment and does not enter the field. The event is
  // built by hand, so the test does not touch the system clipboard.
  await composer(page).evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'line\n'.repeat(101));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  await after('a', () => button('pasted-text-1.txt を外す').click({ force: true }));
  await after('b', async () => {
    await page.locator('[data-tutorial=permission-mode-dropdown]').click();
    await page.getByRole('option', { name: /Ultrathink/ }).click();
  });
  await after('c', () => button('Ultrathink をオフにする').click());
  await after('d', async () => {
    await page.locator('button[aria-haspopup=menu]', { hasText: 'カートの合計金額' }).click();
    await press('Escape');
  });
  await after('e', async () => {
    const label = page.locator('.chat-label-stack').getByRole('button').first();
    // The first click opens the dialog of the label and the second closes it. The wait between
    // them makes sure that there is something to close.
    await label.click();
    await page.getByRole('dialog').waitFor();
    await label.click();
    await untilClosed(page, 'dialog');
  });
  await after('f', async () => {
    await button('サイドバーを開く').click();
    await button('サイドバーを閉じる').click();
  });
  await after('g', async () => {
    await button('Zorva menu').click();
    await escapeFrom(page, 'menu');
  });
  // This also ends the turn that was started at the top of the test.
  await after('h', () => button('停止').click());
  expect(await typed()).toBe('Abcdefgh');
});

test('a request to close the window closes only the question in it', async () => {
  // Not awaited here, because the promise settles only when the question is answered. The request
  // to close the window answers it with false, and the window itself stays.
  const answer = page.evaluate(() => window.appBridge.showDeleteSessionConfirmation('Plan'));
  await page.getByRole('alertdialog').waitFor();
  await page.evaluate(() => window.appBridge.closeWindow());
  expect(await answer).toBe(false);
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  await caughtUp(page);
  expect(sample.application.pages()).toEqual([page]);
});

test('the right sidebar behaves as a dialog while it is shown as a drawer', async () => {
  await page.setViewportSize({ width: 1000, height: 800 });
  const drawer = page.locator('[data-region="drawer"]');
  await button('サイドバーを開く').click();
  await drawer.and(page.locator(':focus')).waitFor();
  const route = await routeOf(page);
  // Neither shortcut may act behind the drawer: the route stays the same and no search opens.
  await press('ControlOrMeta+,', 'ControlOrMeta+f');
  expect([await routeOf(page), await page.getByRole('search', { includeHidden: true }).count()]).toEqual([route, 0]);
  for (let stop = 0; stop < 12; stop++) {
    await press('Tab');
    expect(await drawer.locator(':focus').count()).toBe(1);
  }
  // The focus on this button shows a tooltip. A single Escape must still close the drawer, and not
  // just the tooltip.
  await drawer.getByRole('button', { name: 'サイドバーを閉じる' }).focus();
  await page.getByRole('tooltip').waitFor();
  await press('Escape');
  await drawer.waitFor({ state: 'detached' });
  await page.keyboard.type('On');
  expect(await typed()).toBe('On');
});
