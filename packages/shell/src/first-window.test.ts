/*
 * Starts a shell with a real browser through `TestApplication` and follows its windows from both
 * sides: by the shell's `bounds`, `windows` and events, and by what the pages themselves measure
 * or report. `newPages` grows when a page has reported, so tests wait for it before they rely on a
 * window. Several tests replace something that the start depends on, such as the browser's
 * program, its settings or the script for the blank page.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import { afterEach, expect, test } from 'vitest';
import { findBrowser } from './browser/find-browser.ts';
import { pageOf, TestApplication } from './test-application.ts';

/**
 * Each test must assign this, because the hook below ends whatever application it holds.
 */
let application: TestApplication;
afterEach(() => application.end());

test('the first window is the one that the browser opens by itself, and after the last one a new browser starts', async () => {
  const bounds = { x: 300, y: 150, width: 800, height: 600 };
  application = await TestApplication.start({}, bounds);
  const { shell, newPages } = application;
  const first = shell.open({ page: 'index.html', bounds });
  const place = { x: 40, y: 50, width: 700, height: 500 };
  const second = shell.open({ page: 'index.html', query: { second: 'yes' }, bounds: place });
  const browser = await application.browser();
  const firstPage = await pageOf(browser, first);
  await pageOf(browser, second);
  expect(await firstPage.evaluate(() => [screenX, screenY, outerWidth, outerHeight])).toEqual([300, 150, 800, 600]);
  // Zooming changes the size of a CSS pixel, but the bounds compared below must stay as they were
  // requested.
  first.page.setZoom(1.5);
  await eventually(async () => expect(await firstPage.evaluate(() => devicePixelRatio)).toBe(1.5));
  expect([first.bounds, second.bounds]).toEqual([bounds, place]);
  // Two windows were opened, so a third page would be one that the browser had opened in addition.
  expect(browser.contexts().flatMap((context) => context.pages())).toHaveLength(2);

  first.destroy();
  second.destroy();
  await eventually(() => expect(shell.windows).toEqual([]));
  const third = shell.open({ page: 'index.html' });
  await eventually(() => expect(newPages).toContain(third.page.id));
  // `browser` is still the connection to the first browser. As the third page has reported by now,
  // it must run in another one.
  expect(browser.isConnected()).toBe(false);
});

test('a window without a place of its own opens beside the one in front', async () => {
  application = await TestApplication.start();
  const { shell } = application;
  const size = { width: 700, height: 500 };
  const front = shell.open({ page: 'index.html', bounds: { x: 300, y: 150, ...size } });
  // The first window has to be there before the second call, which takes its place from it.
  await eventually(() => expect(application.newPages).toHaveLength(1));
  const next = shell.open({ page: 'index.html', bounds: size });
  // The new window is 30 pixels further right and down: 300 and 150 become 330 and 180. The size
  // is the one requested.
  await eventually(() => expect(next.bounds).toEqual({ x: front.bounds.x + 30, y: front.bounds.y + 30, ...size }));
});

test('a window shows its blank page before it loads the page of the application', async () => {
  // The server sends the blank page only after it has read this file. A named pipe makes it wait.
  const appearanceScript = join(mkdtempSync(join(homedir(), 'slow-')), 'appearance.js');
  execFileSync('mkfifo', [appearanceScript]);
  application = await TestApplication.start({ appearanceScript });
  const { shell, newPages } = application;
  // The first round also starts the browser, while the second opens a window in the running one.
  // Both must wait for the blank page.
  for (const count of [1, 2]) {
    shell.open({ page: 'index.html' });
    const pipe = await open(appearanceScript, 'w'); // resolves when the server begins to read
    // Gives a page that wrongly skips the wait enough time to report. In round 1 there must still
    // be 0 pages, in round 2 only 1.
    await sleep(500);
    expect(newPages).toHaveLength(count - 1);
    // Closing the pipe ends the server's read with an empty script, so the blank page can be sent.
    await pipe.close();
    await eventually(() => expect(newPages).toHaveLength(count));
  }
});

test('the window that the browser opens by itself is moved back from a display that is gone', async () => {
  const bounds = { x: 9000, y: 150, width: 800, height: 600 };
  application = await TestApplication.start({}, bounds);
  const window = application.shell.open({ page: 'index.html', bounds });
  // Both coordinates become 0, although a `y` of 150 could have been kept. The size does not
  // change.
  await eventually(() => expect(window.bounds).toEqual({ ...bounds, x: 0, y: 0 }));
});

test('the window that the browser opens by itself may be closed before the browser reports it', async () => {
  // A stand-in for the browser that never opens its first window. To the shell, this looks as if the person had closed
  // the window at once.
  const browser = join(mkdtempSync(join(homedir(), 'windowless-')), 'browser');
  // Each round takes the first argument away and appends it at the end, so after one pass the
  // order is as before. Only an argument that begins with `--app=` is replaced: `--a --app=x`
  // becomes `--a --no-startup-window`. This form of substitution needs bash.
  const withoutWindow = 'for flag; do shift; set -- "$@" "${flag/#--app=*/--no-startup-window}"; done';
  // `exec` puts the browser in the place of the script, so the process that the shell has started
  // is the browser itself.
  writeFileSync(browser, `#!/bin/bash\n${withoutWindow}\nexec '${findBrowser()}' "$@"`, { mode: 0o700 });
  application = await TestApplication.start({ browser }, { x: 300, y: 150, width: 800, height: 600 });
  const { shell } = application;
  // Whichever event comes first settles the promise, so a lost browser makes the comparison fail
  // instead of leaving the test to wait. The listeners are added before the window is opened, so
  // neither event can be missed.
  const end = new Promise((resolve) => {
    shell.on('browser-lost', resolve);
    shell.on('no-windows-left', () => resolve('no windows left'));
  });
  shell.open({ page: 'index.html' });
  expect(await end).toBe('no windows left');
});

test('damaged settings of the browser are replaced by those for an application', async () => {
  const dataDir = mkdtempSync(join(homedir(), 'damaged-'));
  const settings = join(dataDir, 'browser', 'Default', 'Preferences');
  mkdirSync(join(settings, '..'), { recursive: true });
  // This JSON breaks off in the middle, so `JSON.parse` below would throw if the text were still
  // there.
  writeFileSync(settings, '{"browser": {');
  const bounds = { x: 300, y: 150, width: 800, height: 600 };
  application = await TestApplication.start({ dataDir }, bounds);
  // The file is read only after the shell has ended. No window needs to be opened for the settings
  // to be replaced.
  await application.shell.dispose();
  expect(JSON.parse(readFileSync(settings, 'utf8'))).toMatchObject({ credentials_enable_service: false });
});
