import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import { afterEach, expect, test, vi } from 'vitest';
import { pageOf, TestApplication } from './test-application.ts';

let application: TestApplication;
afterEach(() => application.end());

async function killBrowser(): Promise<void> {
  const browser = await application.browser();
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const main = processInfo.find(({ type }) => type === 'browser');
  if (main) process.kill(main.id, 'SIGKILL');
}

test('a browser that dies is started again with its windows, but only once within a minute', async () => {
  application = await TestApplication.start();
  const { shell, newPages } = application;
  const lost = vi.fn();
  shell.on('browser-lost', lost);
  const bounds = [
    { x: 30, y: 40, width: 800, height: 600 },
    { x: 200, y: 100, width: 700, height: 500 },
  ];
  const windows = bounds.map((place, at) =>
    shell.open({ page: 'index.html', query: { at: String(at) }, bounds: place }),
  );
  const before = await application.browser();
  const [first] = await Promise.all(windows.map((window) => pageOf(before, window)));
  await first?.evaluate(() => history.replaceState(null, '', '?at=0&route=b'));
  await eventually(() => expect(windows[0]?.page.url).toMatch(/route=b$/));
  windows[1]?.toggleMaximize();
  await eventually(() => expect(windows[1]?.state).toBe('maximized'));

  await eventually(() => expect(newPages).toHaveLength(2));
  newPages.length = 0;
  await killBrowser();
  await eventually(() => expect(newPages).toHaveLength(2));
  const after = await application.browser();
  const pages = await Promise.all(windows.map((window) => pageOf(after, window)));
  expect(pages.map((page) => new URL(page.url()).search)).toEqual(['?at=0&route=b', '?at=1']);
  expect(shell.windows).toEqual(windows);
  await eventually(() => expect(windows.map(({ state }) => state)).toEqual(['normal', 'maximized']));
  expect(windows[0]?.bounds).toEqual(bounds[0]);
  expect(lost).not.toHaveBeenCalled();

  await killBrowser();
  await eventually(() => expect(lost).toHaveBeenCalledOnce());
  expect(shell.windows).toEqual(windows);
});

test('a browser that ends while no window is open is started again for the next window', async () => {
  application = await TestApplication.start();
  const { shell, newPages } = application;
  await killBrowser();
  const next = shell.open({ page: 'index.html' });
  await eventually(() => expect(newPages).toEqual([next.page.id]));
});
