/*
 * Launches the built application as a real process and judges it from outside: by its pages, exit
 * codes, files and the processes that it leaves. Tests that need a working window get their own
 * sample from `start`, which also registers its end, so they share no state and can run in any
 * order. The last tests run `main.js` directly and wait for it, because there the process is
 * expected to give up by itself with a failing status.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { loadSession } from '@zorva-agent/shared/sessions';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import type { Page } from 'playwright-core';
import { describe, expect, onTestFinished, test } from 'vitest';
import { claude, codex, copilot } from '../src/main/sessions/backends/test-backends.ts';
import { UNTRIED_EXIT } from '../src/main/updates/launch-note.ts';
import { builtFolder } from './built-folder.ts';
import { configDir, emptyHome, RunningApplication } from './running-application.ts';
import { addOtherRuntimes, startSample, type SampleOptions } from './sample-home.ts';

// Tests starting and ending the application: its windows, the links that it receives, and every way to quit.

async function start(options?: SampleOptions) {
  const sample = await startSample(options);
  // Registered here because it also runs after a failed assertion, so every test that calls
  // `start` has its sample stopped. It works only while a test is running.
  onTestFinished(() => sample.stop());
  return sample;
}

/**
 * Tests compare this object as a whole where an additional parameter, such as `focused`, would
 * matter.
 */
const queryOf = (page: Page) => Object.fromEntries(new URL(page.url()).searchParams);
const expectRoute = (page: Page, route: string) => expect.poll(() => queryOf(page).route).toBe(route);
const link = (rest: string) => `tolvanrudozivori://${rest}`;

async function windowStateOf(page: Page) {
  // The state of the window around a page is asked from the browser through a DevTools session.
  // Without a target in the request, the browser answers for the page to which the session
  // belongs.
  const client = await page.context().newCDPSession(page);
  return (await client.send('Browser.getWindowForTarget')).bounds.windowState;
}

test('a link opens whether the application is running or not, and an invalid one changes nothing', async () => {
  const { application } = await start({ args: [link('allSessions/session/notice')] });
  const first = await application.onlyPage();
  await expectRoute(first, 'allSessions/session/notice');
  expect(await first.title()).toBe('Tolvan Agents');

  // The first link names an unknown workspace, the second an unknown route. Both starts must still
  // end with 0. The valid link that follows has to arrive in the same window, and the page count
  // then shows that neither broken link has opened another one.
  for (const broken of ['workspace/nobody/flagged', 'nowhere?window=full']) {
    expect(await application.startAgain(link(broken))).toBe(0);
  }
  await application.startAgain(link('allSessions/session/images'));
  await expectRoute(first, 'allSessions/session/images');
  expect(application.pages()).toHaveLength(1);

  const second = await application.newPage(() => application.startAgain(link('workspace/private/settings/ai')));
  await expectRoute(second, 'settings/ai');
  expect(await second.evaluate(() => window.appBridge.getWindowWorkspace())).toBe('private');
  // Closes the page as a person would, with its `beforeunload` handlers. The driver does not wait
  // for the end of such a close, so the next line does.
  await second.close({ runBeforeUnload: true });
  expect(await application.waitForPages(1)).toEqual([first]);
});

describe('a quit in the middle of an answer', () => {
  test.each(['menu', 'SIGTERM', 'SIGHUP'] as const)('by %s keeps the text and the windows', async (way) => {
    const sample = await start();
    const { application, workspace, provider } = sample;
    provider.use({
      when: 'Tell a story',
      reply: { text: 'Once upon a time. '.repeat(500), pieces: 500, delayMs: 100 },
    });
    const main = await application.onlyPage();
    await expectRoute(main, 'allSessions/session/cart');
    const small = await application.newPage(() =>
      main.evaluate(() => window.appBridge.openSessionInNewWindow('sample', 'notice')),
    );
    await expectRoute(small, 'allSessions/session/notice');
    await main.evaluate(async () => {
      // The listener is added before the message is sent. In the opposite order, the first piece
      // of text could pass unnoticed.
      const hasBegun = new Promise((resolve) => {
        window.appBridge.onSessionEvent(({ type }) => type === 'text_delta' && resolve(null));
      });
      await window.appBridge.sendMessage('cart', 'Tell a story');
      await hasBegun;
    });

    // Listening must begin before the quit, because an exit that has already happened is not
    // reported again and the test would hang. The result `[0, null]` means an exit code of 0 and
    // no signal, so even after SIGTERM the application has ended by its own decision.
    const ended = once(application.process, 'exit');
    // This call fails, because the page closes before it can answer.
    if (way === 'menu') void main.evaluate(() => window.appBridge.menuQuit()).catch(() => {});
    else application.process.kill(way);
    expect(await ended).toEqual([0, null]);
    expect(JSON.stringify(loadSession(workspace.rootPath, 'cart')?.messages.slice(-2))).toContain('Once upon');
    // The sample's home folder in the environment identifies the processes that belong to this
    // application. None of them may outlive it.
    await expect.poll(() => findProcessesWith(`HOME=${sample.home}`)).toEqual([]);
    // Nobody is notified of an answer that quitting has stopped.
    expect(readFileSync(join(configDir(sample.home), 'logs/main.log'), 'utf8')).not.toMatch(/notif/i);

    await sample.restart();
    const pages = await sample.application.waitForPages(2);
    // The pages can appear in any order, so they are sorted by route before the comparison.
    expect(pages.map(queryOf).toSorted((a, b) => String(a.route).localeCompare(String(b.route)))).toEqual([
      { workspaceId: 'sample', route: 'allSessions/session/cart' },
      { workspaceId: 'sample', route: 'allSessions/session/notice', focused: 'true' },
    ]);
  });
});

test('a crashed page is reloaded, and the next start opens the last window that was closed', async () => {
  const sample = await start({ args: [link('workspace/private/flagged')] });
  const { application } = sample;
  const page = await application.onlyPage();
  await expectRoute(page, 'flagged');
  // The wait starts before the page is sent to the crash address, so the event cannot be missed.
  const crashed = page.waitForEvent('crash');
  void page.goto('chrome://crash').catch(() => {}); // This call fails, because the page crashes.
  await crashed;
  // Connects the driver again until it finds the restored page. A driver that has connected too early never finds this
  // page.
  const countPages = () => application.lookAgain().then(() => application.pages().length);
  await expect.poll(countPages, { interval: 1000 }).toBe(1);
  const again = await application.onlyPage();
  await again.getByText('プライベート').first().waitFor();

  const ended = once(application.process, 'exit');
  // This is the only window, so closing it also ends the application. Its state must nevertheless
  // be in the file afterwards, because the next start opens this window again.
  await again.close({ runBeforeUnload: true });
  expect(await ended).toEqual([0, null]);
  const { windows } = JSON.parse(readFileSync(join(sample.home, '.zorva-agent/window-state.json'), 'utf8'));
  expect(windows).toMatchObject([{ workspaceId: 'private', bounds: { width: expect.any(Number) } }]);

  // `--hidden` has no effect on a machine without a tray, because the user could not open the hidden window.
  await sample.restart({ args: ['--hidden'] });
  expect(queryOf(await sample.application.onlyPage())).toEqual({ workspaceId: 'private', route: 'flagged' });
});

test('hooks run in a workspace that no window has shown', async () => {
  // Stays empty until `prepare` fills it in. `write` reads it at the time of each call, so it can
  // be defined here but used only from `prepare` on.
  let rootPath = '';
  const write = (file: string, content: object) => writeFileSync(join(rootPath, file), JSON.stringify(content));
  await start({
    prepare({ otherWorkspace }) {
      ({ rootPath } = otherWorkspace);
      const hooks = [{ type: 'command', command: `touch '${join(rootPath, 'has-run')}'` }];
      write('hooks.json', { version: 1, hooks: { LabelConfigChange: [{ permissionMode: 'allow-all', hooks }] } });
      mkdirSync(join(rootPath, 'labels'));
    },
  });
  let count = 0;
  // Each poll changes the file again, with a new id such as `label-1` and then `label-2`. A single
  // change could come before the application watches the folder and would then be lost. The
  // interval gives the hook a second to run between two changes.
  const changeLabels = () => {
    write('labels/config.json', { version: 1, labels: [{ id: `label-${++count}`, name: 'Label' }] });
    return existsSync(join(rootPath, 'has-run'));
  };
  await expect.poll(changeLabels, { interval: 1000 }).toBe(true);
});

test('a start while the last run is ending opens the application', async () => {
  const sample = await start();
  const { application } = sample;
  await application.onlyPage();
  const ended = once(application.process, 'exit');
  // Sends SIGTERM and deliberately does not wait, so that the next start overlaps with the end of
  // this run.
  application.process.kill();
  const next = await RunningApplication.start(sample.home);
  // The second application is not part of the sample, so it needs its own cleanup.
  onTestFinished(() => next.quit());
  await (await next.onlyPage()).getByText('サンプル').first().waitFor();
  expect(await ended).toEqual([0, null]);
});

test('a killed application starts again at once, with all its windows', async () => {
  const sample = await start();
  const page = await sample.application.onlyPage();
  await expectRoute(page, 'allSessions/session/cart');
  await sample.application.newPage(() =>
    page.evaluate(() => window.appBridge.openSessionInNewWindow('sample', 'notice')),
  );
  await page.evaluate(() => window.appBridge.menuMaximize());
  const stateFile = join(sample.home, '.zorva-agent/window-state.json');
  const saved = () => existsSync(stateFile) && readFileSync(stateFile, 'utf8');
  // SIGKILL leaves no time to save anything, so the test first waits until the file contains the
  // maximized state and both sessions. `[^]*` also matches line breaks.
  await expect.poll(saved).toMatch(/isMaximized[^]*cart[^]*notice/);
  await sample.application.quit('SIGKILL');
  await sample.restart();
  const pages = await sample.application.waitForPages(2);
  // Read anew for each poll, because a window may be maximized only some time after its page has
  // appeared.
  const states = () => Promise.all(pages.map(async (window) => [queryOf(window).route, await windowStateOf(window)]));
  await expect
    .poll(async () => (await states()).toSorted())
    .toEqual([
      ['allSessions/session/cart', 'maximized'],
      ['allSessions/session/notice', 'normal'],
    ]);
});

test("on every runtime, an agent's programs cannot see the application's client secrets, and end with the application", async () => {
  // Each key serves as the id and name of a session and as the slug of its connection, so one loop
  // can address all three runtimes.
  const backends = { fake: claude, codex, copilot };
  const sample = await start({
    env: { GOOGLE_OAUTH_CLIENT_SECRET: 'of-the-application' },
    prepare({ home, addSession }) {
      addOtherRuntimes(home);
      return Promise.all(
        Object.keys(backends).map((id) => addSession({ id, name: id, llmConnection: id, permissionMode: 'allow-all' })),
      );
    },
  });
  const page = await sample.application.onlyPage();
  // Only a command line that is exactly `sleep` and a number counts. The shell that runs the whole
  // command contains the same words, but does not match.
  const running = () =>
    findProcessesWith(`HOME=${sample.home}`).flatMap(({ commandLine }) => /^sleep (\d+)$/.exec(commandLine)?.[1] ?? []);
  for (const [id, { command }] of Object.entries(backends)) {
    const text = `Serve on ${id}`;
    // The first `sleep` runs in a session of its own through `setsid`, so ending the process group
    // of the shell would not reach it. The second one stays in the foreground and keeps the tool
    // busy.
    sample.provider.use({ when: text, reply: { tool: command('(setsid sleep 601 &); sleep 602') } });
    await page.evaluate((slug) => window.appBridge.setupLlmConnection({ slug, credential: 'gho_key' }), id);
    // `void` lets the call return at once, so the loop starts the next runtime while this command
    // is still running.
    await page.evaluate(([id = '', text = '']) => void window.appBridge.sendMessage(id, text), [id, text]);
  }
  // Three runtimes with two programs each make six processes. They must all be running before the
  // next check, or the absence of the secret would prove nothing.
  await expect.poll(() => running().toSorted()).toEqual(['601', '601', '601', '602', '602', '602']);
  const informed = findProcessesWith('GOOGLE_OAUTH_CLIENT_SECRET=of-the-application').map(({ pid }) => pid);
  expect(informed).toEqual([sample.application.process.pid]);
  // After SIGKILL the application cannot clean up, so its programs have to end without its help.
  await sample.application.quit('SIGKILL');
  await expect.poll(running).toEqual([]);
});

test('a relative path in TOLVAN_CONFIG_DIR is passed on as an absolute one to programs in other folders', async () => {
  const sample = await start({ withSessions: false });
  // The path is relative to the folder of the tests. A program that received it unchanged in
  // another folder would look in the wrong place.
  await sample.restart({ env: { TOLVAN_CONFIG_DIR: relative(process.cwd(), configDir(sample.home)) } });
  const page = await sample.application.onlyPage();
  const id = await page.evaluate(async () => {
    const session = await window.appBridge.createSession('sample', { permissionMode: 'allow-all' });
    await window.appBridge.sendMessage(session.id, '!tool Bash {"command": "echo $TOLVAN_CONFIG_DIR"}');
    return session.id;
  });
  await expect
    .poll(() => JSON.stringify(loadSession(sample.workspace.rootPath, id)?.messages))
    .toContain(`"toolResult":"${configDir(sample.home)}"`);
});

test.each([
  ['a browser', '', '/nowhere/browser にブラウザがありません。'],
  ['a usable configuration folder', 'file/config', '起動できません。フォルダではありません'],
])('without %s, the application prints one sentence that says what is missing', (_, configFolder, sentence) => {
  const home = emptyHome();
  onTestFinished(() => rmSync(home, { recursive: true }));
  writeFileSync(join(home, 'file'), '');
  const env = {
    ...process.env,
    HOME: home,
    TOLVAN_CONFIG_DIR: join(home, configFolder),
    TOLVAN_BROWSER: '/nowhere/browser',
  };
  const result = spawnSync(process.execPath, [join(builtFolder, 'main.js')], { env, encoding: 'utf8' });
  // The dot does not match a line break, so the pattern allows exactly one line in the whole error
  // output, without a stack trace.
  expect(result).toMatchObject({ status: 1, stderr: expect.stringMatching(new RegExp(`^${sentence}.*\n$`)) });
});

test('a full disk is explained, and does not count as a fault of a new version', ({ skip }) => {
  const home = emptyHome();
  onTestFinished(() => rmSync(home, { recursive: true }));
  const disk = join(home, 'disk');
  mkdirSync(disk);
  // Mounting usually needs special rights. Without them the test is skipped instead of failing.
  if (spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', disk]).status !== 0) skip();
  // In Vitest's default order, the cleanup that was registered last runs first. The disk is
  // therefore unmounted before the folder that contains it is removed.
  onTestFinished(() => void spawnSync('umount', ['--lazy', disk]));
  // 2 ** 17 bytes are 128 KiB, twice the size of the disk, so the write must fail and leaves the
  // disk full.
  expect(() => writeFileSync(join(disk, 'filling'), Buffer.alloc(2 ** 17))).toThrow('ENOSPC');
  const launch = { installedFolder: home, updatesFolder: home, isOnTrial: true };
  const env = { ...process.env, HOME: home, TOLVAN_CONFIG_DIR: disk, TOLVAN_LAUNCH: JSON.stringify(launch) };
  const result = spawnSync(process.execPath, [join(builtFolder, 'main.js')], { env, encoding: 'utf8' });
  // The status differs from the plain 1 of a failed trial in the next test, which is how a full
  // disk can be told from a fault of the version.
  expect(result).toMatchObject({ status: 1 + UNTRIED_EXIT, stderr: expect.stringContaining('空き容量が足りません') });
});

test('a new version that fails its trial start leaves the files as the former version needs them', () => {
  const home = emptyHome();
  onTestFinished(() => rmSync(home, { recursive: true }));
  const file = join(home, 'config.json');
  writeFileSync(file, JSON.stringify({ workspaces: [], authType: 'api_key', model: 'claude-opus-4-6' }));
  const browser = join(home, 'browser');
  // An executable that lives for a second and then fails. The start thus finds a browser and fails
  // only later.
  writeFileSync(browser, '#!/bin/sh\nsleep 1\nexit 1', { mode: 0o755 });
  const env = {
    ...process.env,
    HOME: home,
    TOLVAN_CONFIG_DIR: home,
    TOLVAN_BROWSER: browser,
    TOLVAN_LAUNCH: JSON.stringify({ installedFolder: home, updatesFolder: home, isOnTrial: true }),
  };
  expect(spawnSync(process.execPath, [join(builtFolder, 'main.js')], { env }).status).toBe(1);
  // Further keys are allowed, but these two must keep their values. A start that had already
  // replaced them before it failed would be noticed here.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ authType: 'api_key', model: 'claude-opus-4-6' });
});
