import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { TestProvider } from '@zorva-agent/shared/auth/test-provider';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { builtFolder } from './built-folder.ts';
import { configDir, RunningApplication } from './running-application.ts';
import { furnishHome, type SampleHome } from './sample-home.ts';
import { fakeBrowser } from './sign-in-provider.ts';
import { routeOf, started } from './window-driver.ts';

// Tests how the application handles events from outside: links, errors, a sign-in and a chosen folder. The terminal in
// which the application was started has already been closed.

/**
 * Code that is loaded into the main process. On a signal, it causes two errors, as a fault in the application would.
 */
const FAILING = `process.on('SIGUSR2', () => {
  Promise.reject('Nobody waits for this');
  throw new Error('Invalid key sk-ant-api03-secret');
});`;

let sample: SampleHome;
let service: TestProvider;
let browser: ReturnType<typeof fakeBrowser>;
let application: RunningApplication;
let page: Page;

beforeAll(async () => {
  service = await TestProvider.start();
  sample = await furnishHome(service.url);
  browser = fakeBrowser(sample.home);
  const mcp = { url: `${service.url}/mcp`, authType: 'oauth' };
  const source = { id: 'notes', name: 'Notes', slug: 'notes', enabled: true, provider: 'notes', type: 'mcp', mcp };
  sample.write('sources/notes/config.json', source);

  const [launcher, failing] = [join(sample.home, 'start'), join(sample.home, 'failing.mjs')];
  writeFileSync(failing, FAILING);
  const command = `'${process.execPath}' --import '${pathToFileURL(failing)}' '${join(builtFolder, 'main.js')}'`;
  // Starts the application with an output that nobody reads. Opens the link as soon as the application can receive one.
  const script = `#!/usr/bin/env bash
    (until [ -s "$TOLVAN_CONFIG_DIR/logs/main.log" ]; do sleep 0.01; done; ${command} "$1") &
    exec ${command} > >(:) 2>&1`;
  writeFileSync(launcher, script, { mode: 0o755 });
  application = await RunningApplication.start(sample.home, {
    launcher,
    args: ['tolvanrudozivori://allSessions/session/notice'],
    env: { ...browser.env, TOLVAN_CRASH_REPORT_URL: `${service.url.replace('//', '//public@')}/1` },
  });
  page = await started(await application.onlyPage());
});

afterAll(async () => {
  await application?.stop();
  service?.close();
});

const readLog = () => readFileSync(join(configDir(sample.home), 'logs/main.log'), 'utf8');

test('a link that is opened while the application is starting is followed', async () => {
  await expect.poll(() => routeOf(page)).toBe('allSessions/session/notice');
  expect(readLog().match(/Following a deep link/g)).toHaveLength(1);
});

test('an uncaught error is logged once, reported without its secret, and does not end the application', async () => {
  application.process.kill('SIGUSR2');
  const reports = () => service.requests.filter(({ path }) => path.includes('envelope')).map(({ fields }) => fields);
  await expect.poll(reports).toHaveLength(2);
  expect(await page.evaluate(() => window.appBridge.getWindowWorkspace())).toBe('sample');
  expect(readLog().match(/Uncaught exception|Unhandled rejection/g)).toHaveLength(2);
  expect(JSON.stringify(reports())).toContain('Invalid key [REDACTED]');
  expect(JSON.stringify(reports()) + readLog()).not.toContain('api03-secret');
});

test('a window receives events only for sessions of its own workspace, and also theme changes of other windows', async () => {
  const other = await started(
    await application.newPage(() => page.evaluate(() => window.appBridge.openWorkspace('private'))),
  );
  const listen = (listener: Page) =>
    listener.evaluateHandle(() => {
      const heard: string[] = [];
      window.appBridge.onSessionEvent(({ type }) => heard.push(type));
      window.appBridge.onThemePreferencesChange(({ mode }) => heard.push(mode));
      return heard;
    });
  const [heard, heardByOther] = await Promise.all([listen(page), listen(other)]);
  await page.evaluate(async () => {
    await window.appBridge.sessionCommand('cart', { type: 'unflag' });
    await window.appBridge.broadcastThemePreferences({ mode: 'dark', colorTheme: 'default', font: 'system' });
  });
  // Each window receives its events in the order in which they were sent. So if the other window had received the
  // session's event, that event would come before "dark".
  await expect.poll(() => heardByOther.jsonValue()).toEqual(['dark']);
  await other.locator('html.dark').waitFor();
  expect(await heard.jsonValue()).toEqual(['session_unflagged']);
  expect(await other.evaluate(() => window.appBridge.getSessions())).toEqual([]);
});

test('a person signs in to an MCP source in their browser, and no page sees the token', async () => {
  const outcome = page.evaluate(() => window.appBridge.startSourceOAuth('sample', 'notes'));
  await expect.poll(browser.opened).toHaveLength(1);
  await service.browse(browser.opened()[0] ?? '');
  expect(await outcome).toEqual({ success: true });
  const sources = await page.evaluate(() => window.appBridge.getSources('sample'));
  expect(sources.find(({ config }) => config.slug === 'notes')?.config.isAuthenticated).toBe(true);
  expect(JSON.stringify(sources) + readLog()).not.toMatch(/access-\d/);
});

test('without a file dialog of the desktop, a folder is chosen in the window', async () => {
  const folder = join(sample.home, '企画 #1');
  mkdirSync(folder);
  const cancelled = page.evaluate(() => window.appBridge.openFolderDialog());
  await page.getByText('企画 #1').waitFor();
  await page.keyboard.press('Escape');
  expect(await cancelled).toBeNull();

  const chosen = page.evaluate(() => window.appBridge.openFolderDialog());
  await page.getByText('企画 #1').click();
  await page.getByRole('button', { name: '選択', exact: true }).click();
  expect(await chosen).toBe(folder);
});
