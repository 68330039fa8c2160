import { once } from 'node:events';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { openRoute } from './running-application.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { composer, escapeFrom, go, routeOf, row, started, storedSession } from './window-driver.ts';

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample();
  page = await started(await sample.application.onlyPage());
});

afterAll(() => sample.stop());

const CART = 'allSessions/session/cart';
const SALES = 'allSessions/session/sales';

const isAt = (route: string | RegExp, where = page) =>
  typeof route === 'string'
    ? expect.poll(() => routeOf(where)).toBe(route)
    : expect.poll(() => routeOf(where)).toMatch(route);
const link = (path: string) => page.evaluate((url) => window.appBridge.openUrl(url), `tolvanrudozivori://${path}`);
const sessionCount = () => page.evaluate(async () => (await window.appBridge.getSessions()).length);
const focusedZone = () =>
  page.evaluate(() => {
    const focused = document.activeElement;
    return focused?.closest('main') ? 'main' : focused?.closest('[data-focus-zone]')?.getAttribute('data-focus-zone');
  });

/** Removes the focus from a text field first, and then presses the key. */
async function press(key: string): Promise<void> {
  await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
  await page.keyboard.press(key);
}

beforeEach(() => go(page, CART));

describe('keys', () => {
  test('go back and forward, skip a deleted session, and also work on a Japanese keyboard', async () => {
    await composer(page).press('Control+n');
    await isAt(/session\/\d/);
    await expect.poll(focusedZone).toBe('main');
    const newId = (await routeOf(page))?.split('/').at(-1);
    await composer(page).press('Control+/');
    await isAt('settings/shortcuts');
    await go(page, `action/delete-session/${newId}`);
    await expect.poll(() => storedSession(page, String(newId))).toBeUndefined();

    for (const [key, route] of [
      ['Control+[', CART],
      ['Control+]', 'settings/shortcuts'],
      ['Control+ArrowLeft', CART],
      ['Control+ArrowRight', 'settings/shortcuts'],
    ] as const) {
      await press(key);
      await isAt(route);
    }
    const browser = await page.context().newCDPSession(page);
    await browser.send('Input.dispatchKeyEvent', { type: 'keyDown', key: '[', code: 'BracketRight', modifiers: 2 });
    await isAt(CART);
    await composer(page).press('Control+,');
    await isAt('settings/shortcuts');
  });

  test('that go back from the message field lead to the message field of the earlier session', async () => {
    await row(page, 'sales').click();
    await isAt(SALES);
    await composer(page).click();
    await page.keyboard.press('Control+[');
    await isAt(CART);
    await expect.poll(focusedZone).toBe('main');
  });

  test('move the focus between the regions, and change the theme', async () => {
    for (const [key, zone] of [
      ['Control+2', 'session-list'],
      ['Control+1', 'sidebar'],
      ['Tab', 'session-list'],
      ['Control+3', 'main'],
    ] as const) {
      await press(key);
      await expect.poll(focusedZone).toBe(zone);
    }
    const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'));
    await press('Control+Shift+A');
    await expect.poll(isDark).toBe(true);

    const left = async () => (await page.locator('main').boundingBox())?.x ?? 0;
    const before = await left();
    for (const key of ['Control+b', 'Control+.']) {
      await composer(page).press(key);
      await expect.poll(left).toBeLessThan(before - 100);
      await composer(page).press(key);
      await expect.poll(left).toBeCloseTo(before, 0);
    }

    const zoom = () => page.evaluate(() => devicePixelRatio);
    await page.keyboard.press('Control+=');
    await expect.poll(zoom).toBeCloseTo(1.1);
    await page.keyboard.press('Control+0');
    await expect.poll(zoom).toBe(1);
  });

  test('select all sessions and undo the selection, and move between the matches of a search', async () => {
    const selected = () => page.locator('[data-session-id] [aria-selected="true"]').count();
    await press('Control+2');
    await page.keyboard.press('Control+a');
    await expect.poll(selected).toBeGreaterThan(1);
    await page.keyboard.press('Escape');
    await expect.poll(selected).toBe(1);

    await go(page, CART);
    await press('Control+f');
    await page.locator('[data-focus-zone="session-list"] input').fill('合計');
    const place = () =>
      page.evaluate(() => {
        const [range] = CSS.highlights.get('search-match-current') ?? [];
        return range ? `${range.startOffset} in ${range.startContainer.textContent}` : '';
      });
    await expect.poll(() => page.evaluate(() => CSS.highlights.get('search-match')?.size)).toBe(2);
    await page.keyboard.press('Control+g');
    await expect.poll(place).not.toBe('');
    const first = await place();
    await page.keyboard.press('Control+g');
    await expect.poll(async () => [first, ''].includes(await place())).toBe(false);
    await page.keyboard.press('Control+Shift+G');
    await expect.poll(place).toBe(first);
    await page.keyboard.press('Escape');
  });

  test('Shift+Tab changes the mode only while a chat is shown, and not if a control or a menu has the focus', async () => {
    await go(page, 'action/set-mode/cart?mode=safe');
    await page.locator('main button').first().press('Shift+Tab');
    await go(page, CART);
    await composer(page).focus();
    for (const key of ['Tab', 'Shift+Tab', 'Shift+Tab']) await page.keyboard.press(key);
    expect(await page.evaluate(() => document.activeElement?.matches('main :not(form *)'))).toBe(true);
    await page.getByRole('button', { name: 'Zorva menu' }).click();
    await page.getByRole('menu').press('Shift+Tab');
    await escapeFrom(page, 'menu');
    await go(page, 'settings');
    await press('Shift+Tab');
    expect(await storedSession(page, 'cart')).toMatchObject({ permissionMode: 'safe' });

    await go(page, CART);
    await press('Shift+Tab');
    await expect.poll(() => storedSession(page, 'cart')).toMatchObject({ permissionMode: 'ask' });
  });
});

test('an editing command of the menu applies to the field that had the focus before', async () => {
  await composer(page).fill('To be replaced');
  await page.getByRole('button', { name: 'Zorva menu' }).click();
  await page.getByRole('menuitem', { name: '編集' }).click();
  await page.getByRole('menuitem', { name: 'すべて選択' }).click();
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toBe('To be replaced');
  await page.keyboard.press('Backspace');
  await expect.poll(() => composer(page).textContent()).toBe('');
});

describe('a link', () => {
  test.each([
    ['action/delete-session/cart', 'セッション'],
    ['action/set-mode/cart?mode=allow-all', 'allow-all'],
    ['action/new-session?workdir=/etc', '/etc'],
    ['action/new-session?input=Hidden+words&send=true', 'Hidden words'],
    ['action/new-session?input=Tidy+up%F3%A0%81%81&send=true', 'Tidy upU+E0041'],
    ['action/copy?text=rm+-rf', 'rm -rf'],
  ])('%s asks first, and does nothing after a no', async (path, fact) => {
    const before = [await sessionCount(), await storedSession(page, 'cart')];
    await link(path);
    const dialog = page.getByRole('alertdialog').filter({ hasText: fact });
    await dialog.getByRole('button', { name: 'キャンセル' }).click();
    await dialog.waitFor({ state: 'detached' });
    expect([await sessionCount(), await storedSession(page, 'cart')]).toEqual(before);
  });

  test('sends a message after a confirmation, and ignores invalid badges', async () => {
    await link(`action/new-session?input=!say+Linked&send=true&status=done&badges=${encodeURIComponent('[null]')}`);
    await page.getByRole('alertdialog').getByRole('button', { name: '送信' }).click();
    await isAt(/^state\/done\/session\//);
    await page.locator('main').getByText('!say Linked').first().waitFor();
  });

  test('adds no invisible characters to the message field, even after a reload', async () => {
    await link('action/new-session?input=Tidy+up%F3%A0%81%81');
    await isAt(/session\/\d/);
    await expect.poll(() => composer(page).textContent()).toBe('Tidy up');
    await page.evaluate(() => window.appBridge.setDraft('cart', 'Written\u{E0041} earlier'));
    await openRoute(page, CART);
    await expect.poll(() => composer(page).textContent()).toBe('Written earlier');
    await composer(page).fill('');
  });

  test('that is invalid shows an error, and changes nothing', async () => {
    await link('settings/bogus');
    await page.getByText('Invalid link').waitFor();
    await isAt(CART);
  });
});

test('an invalid stored value does not prevent the start, and an action in the address is not run', async () => {
  const before = await sessionCount();
  await page.evaluate(() => Object.keys(localStorage).forEach((key) => localStorage.setItem(key, 'null')));
  await openRoute(page, 'action/new-session');
  await started(page);
  await isAt(/^allSessions\/session\//);
  expect(await sessionCount()).toBe(before);
});

test('after switching the workspace nothing of the old one is shown, and switching back opens its last session', async () => {
  const switchTo = async (name: string) => {
    await page
      .locator('[data-focus-zone="sidebar"] [aria-haspopup="menu"]')
      .filter({ hasText: /サンプル|プライベート/ })
      .click();
    await page.getByRole('menuitem', { name }).click();
  };
  await go(page, SALES);
  await switchTo('プライベート');
  await isAt('allSessions');
  await row(page, 'cart').waitFor({ state: 'detached' });
  await switchTo('サンプル');
  await isAt(SALES);
  expect(await page.getByRole('button', { name: 'Go back' }).isDisabled()).toBe(true);
});

test('each window restores its own view and text, after a reload and after a restart', async () => {
  const focused = await started(await sample.application.newPage(() => link(`${SALES}?window=focused`)));
  await isAt(SALES, focused);
  await composer(page).fill('Before the reload');
  await page.reload();
  await isAt(CART);
  await expect.poll(() => composer(page).textContent()).toBe('Before the reload');

  await composer(focused).fill('Before the quit');
  const ended = once(sample.application.process, 'exit');
  await focused.keyboard.press('Control+q').catch(() => {}); // The window may close before the key is released.
  await ended;
  await sample.restart();

  const describePage = async (each: Page) => {
    await started(each);
    return [await routeOf(each), each.url().includes('focused=true'), await composer(each).textContent()];
  };
  const pages = await sample.application.waitForPages(2);
  await expect
    .poll(async () => new Set(await Promise.all(pages.map(describePage))))
    .toEqual(
      new Set([
        [CART, false, 'Before the reload'],
        [SALES, true, 'Before the quit'],
      ]),
    );
});
