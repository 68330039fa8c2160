import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningApplication } from './running-application.ts';

let application: RunningApplication;

beforeAll(async () => {
  application = await RunningApplication.start();
});

afterAll(() => application.stop());

async function onlyPage(): Promise<Page> {
  const [page] = await application.waitForPages(1);
  if (!page) throw new Error('There is no page');
  return page;
}

async function openSecondPage(first: Page): Promise<Page> {
  await first.evaluate(() => window.appBridge.menuNewWindow());
  const second = (await application.waitForPages(2)).find((page) => page !== first);
  if (!second) throw new Error('There is no second page');
  await second.getByText(application.home).waitFor();
  return second;
}

test('the page shows an answer of the main process and an event that it was sent', async () => {
  const page = await onlyPage();
  await page.getByText(application.home).waitFor();
  await page.getByText('選択中').waitFor();
  expect(await page.title()).toBe('Tolvan Agents');
});

test('a second window reloads, keeps open for its dialog, and closes when its page agrees', async () => {
  const first = await onlyPage();
  const second = await openSecondPage(first);
  await second.reload();
  await second.getByText(application.home).waitFor();

  await second.evaluate(() => {
    document.body.append(document.createElement('dialog'));
    document.querySelector('dialog')?.showModal();
  });
  await second.close({ runBeforeUnload: true });
  await second.locator('dialog[open]').waitFor({ state: 'detached' });
  expect(application.pages()).toHaveLength(2);

  await second.close({ runBeforeUnload: true });
  expect(await application.waitForPages(1)).toEqual([first]);
});

test('a second start hands over its command line: the first window comes to the front', async () => {
  const first = await onlyPage();
  const second = await openSecondPage(first);
  await first.getByText('選択されていません').waitFor();
  expect(await application.startAgain()).toBe(0);
  await first.getByText('選択中').waitFor();
  await second.close({ runBeforeUnload: true });
  await application.waitForPages(1);
});

test('a crashed page comes back, and closing the last window ends the application', async () => {
  const page = await onlyPage();
  const crashed = page.waitForEvent('crash');
  void page.goto('chrome://crash').catch(() => {}); // fails, as it should
  await crashed;
  await application.lookAgain();
  const again = await onlyPage();
  await again.getByText(application.home).waitFor();

  const ended = once(application.process, 'exit');
  await again.close({ runBeforeUnload: true });
  expect(await ended).toEqual([0, null]);
});

test('a killed application starts again at once', async () => {
  const killed = await RunningApplication.start();
  await killed.waitForPages(1);
  killed.process.kill('SIGKILL');

  const next = await RunningApplication.start(killed.home);
  const [again] = await next.waitForPages(1);
  await again?.getByText(killed.home).waitFor();
  await next.stop();
});

test('without a browser it says in one sentence what is missing', () => {
  const env = { ...process.env, TOLVAN_CONFIG_DIR: application.home, TOLVAN_BROWSER: '/nowhere/browser' };
  const result = spawnSync(process.execPath, ['apps/desktop/dist/main.js'], { env, encoding: 'utf8' });
  expect(result).toMatchObject({ status: 1, stderr: 'There is no browser at /nowhere/browser.\n' });
});
