/*
 * Drives a `TestApplication` from two ends: through its `shell`, as the main process does, and
 * through Playwright inside the pages. `openPage` joins the two by returning a window together
 * with its page, and `beforeAll` makes the pair that many tests share. The ends run independently,
 * so a test starts listening before it acts, and polls with `eventually` where a result may arrive
 * late.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { BrowserMissingError } from './browser/find-browser.ts';
import { pageOf, TestApplication } from './test-application.ts';
import type { EditCommand, PageLink } from './types.ts';
import type { ShellWindow } from './windows/shell-window.ts';

// These variables exist in the pages, where the functions passed to `evaluate` run.
declare const bridge: PageLink;
declare const heardEarly: unknown[];

/**
 * Its width of 7 is what the test of the private scheme expects to measure.
 */
const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>';

let application: TestApplication;
let browser: Browser;
/** A shared window. Tests that close or change their window open another one. */
let window: ShellWindow;
let page: Page;

beforeAll(async () => {
  application = await TestApplication.start({
    schemes: {
      // Compares the address in its encoded form, so an `a%20b` that was decoded on the way would
      // give 404.
      drawing: async (url) =>
        url === 'drawing://any/a%20b'
          ? { status: 200, headers: { 'content-type': 'image/svg+xml' }, body: Buffer.from(drawing) }
          : { status: 404 },
    },
  });
  browser = await application.browser();
  ({ window, page } = await openPage());
});
afterAll(() => application.end());

let opened = 0;
/**
 * The minimum of 500 × 400 stays the same for smaller `options`, which the test of the minimum
 * size relies on.
 */
async function openPage(options: { width: number; height: number } = { width: 900, height: 600 }) {
  const window = application.shell.open({
    page: 'index.html',
    query: { window: String(++opened) },
    bounds: { x: 10, y: 10, ...options },
    minimumSize: { width: 500, height: 400 },
  });
  return { window, page: await pageOf(browser, window) };
}

/** Waits until the window emits the event, and resolves with the event's arguments. */
function next(window: ShellWindow, event: 'leaving' | 'new-window' | 'crashed'): Promise<unknown[]> {
  // Call this before the action that causes the event. An event that came earlier is missed, and
  // the promise then waits for the next one.
  return new Promise((resolve) => {
    const off = window.on(event, (...args) => {
      off();
      resolve(args);
    });
  });
}

/**
 * Sets the size through the browser's own protocol, not through the shell, so the shell has to
 * notice the change by itself.
 */
async function resize(page: Page, bounds: { width: number; height: number }): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await session.send('Browser.setWindowBounds', { windowId, bounds });
}

describe('the link', () => {
  test('carries plain data, bytes and absent values both ways', async () => {
    const { shell } = application;
    // Turns what the handler received into values that show its type: bytes become `bytes 1,2`,
    // and undefined becomes `absent`, as null would.
    const describeValue = (value: unknown) =>
      value instanceof Uint8Array ? `bytes ${value.join()}` : (value ?? 'absent');
    shell.answer('describe', (from, ...args) => [from.id, ...args.map(describeValue)]);
    shell.answer('bytes', () => new Uint8Array([3, 4]));
    shell.answer('nothing', () => {});
    // Returns the second argument, the text. The bytes before it make each echo call carry both
    // kinds of data.
    shell.answer('echo', (_, ...args) => args[1]);
    const answers = await page.evaluate(async () => {
      const bytes = await bridge.call('bytes');
      const texts = ['\uFEFF日本\n', '\uD800'].map((text) => text.repeat(50_000));
      const echoes = await Promise.all(texts.map((text) => bridge.call('echo', new Uint8Array(1), text)));
      // Compared inside the page, so that the link is the only thing that has to carry these texts
      // unchanged.
      return [
        echoes.every((echo, index) => echo === texts[index]),
        await bridge.call('describe', new Uint8Array([1, 2]), undefined, { text: '日本' }, undefined),
        bytes instanceof Uint8Array && [...bytes],
        (await bridge.call('nothing')) === undefined,
      ];
    });
    // The last `absent` shows that an undefined argument at the end still counts, and the id shows
    // that the handler learns which page called.
    expect(answers).toEqual([true, [window.page.id, 'bytes 1,2', 'absent', { text: '日本' }, 'absent'], [3, 4], true]);
  });

  test('rejects a failed call with the message of its error, and still works then', async () => {
    const received: unknown[] = [];
    application.shell.answer('fail', () => {
      throw new Error('as asked');
    });
    // `push` returns the new length, so the first value that arrives is answered with 1, the last
    // entry of `results`.
    application.shell.answer('receive', (_, value) => received.push(value));
    const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
    const results = await page.evaluate(() => {
      const reason = (error: Error) => error.message;
      bridge.tell('fail'); // returns nothing, so the handler's error is only logged
      return Promise.all([
        bridge.call('fail').catch(reason),
        bridge.call('unknown').catch(reason),
        bridge.call('receive', { act: () => {} }).catch(reason),
        bridge.call('receive', new Map([[1, 2]])).catch(reason),
        bridge.call('receive', Object.assign(Object.create(null), { good: [null] })),
      ]);
    });
    const notPlain = 'Only plain data can be sent to the main process';
    // A function inside an object and a `Map` are both refused before they reach the handler,
    // while an object without a prototype counts as plain data.
    expect(results).toEqual(['as asked', 'Nothing answers on unknown', notPlain, notPlain, 1]);
    expect(received).toEqual([{ good: [null] }]);
    // The one complaint belongs to `tell`. The failed calls reach the page as rejections and log
    // nothing here.
    expect(complaint).toHaveBeenCalledOnce();
    complaint.mockRestore();
  });

  test('brings events to each listener of one page until the listener is removed', async () => {
    // The handle refers to the array in the page, so `jsonValue` reads its current content on each
    // poll.
    const heard = await page.evaluateHandle(() => {
      const all: unknown[] = [];
      const listener = (...args: unknown[]) => all.push(args);
      // The same function is registered twice, and `off` removes just one of the registrations.
      // The third listener calls it during the first event, so event 1 is heard twice and event 2
      // once.
      const off = bridge.hear('news', listener);
      bridge.hear('news', listener);
      bridge.hear('news', (first) => first === 1 && off());
      return all;
    });
    const { window: other } = await openPage();
    other.page.send('news', 'not for you');
    window.page.send('news', 1, 'a');
    window.page.send('news', 2);
    await eventually(async () => expect(await heard.jsonValue()).toEqual([[1, 'a'], [1, 'a'], [2]]));
    other.destroy();
  });
});

test('a new window carries out what was asked of it before the browser had opened it', async () => {
  // `open` returns before the browser has the window, so the calls up to `pageOf` must be kept and
  // carried out later.
  const early = application.shell.open({ page: 'index.html', query: { early: 'yes' } });
  const painted = vi.fn();
  early.on('painted', painted);
  early.page.send('early', 'first');
  early.page.setZoom(1.5);
  early.toggleMaximize();
  const earlyPage = await pageOf(browser, early);
  await eventually(async () => {
    // Polled, because the page's link may open after the page has loaded.
    expect(await earlyPage.evaluate(() => heardEarly)).toEqual(['first']);
    expect(early.state).toBe('maximized');
    expect(await earlyPage.evaluate(() => devicePixelRatio)).toBe(1.5);
    expect(painted).toHaveBeenCalledOnce();
  });
  early.destroy();
});

describe('a window', () => {
  test('has the focus until another one gets it', async () => {
    const focus: unknown[] = [];
    const off = window.on('focus', (hasFocus) => focus.push(hasFocus));
    window.focus();
    await eventually(() => expect(application.shell.focused).toBe(window));
    const { window: other } = await openPage();
    await eventually(() => expect(application.shell.focused).toBe(other));
    other.destroy();
    await eventually(() => expect(other.isClosed).toBe(true));
    // The focus does not go back to `window`: when the focused window closes, the shell has no
    // focused window.
    expect(application.shell.focused).toBe(null);
    // Only the last entry is checked, so it does not matter whether `window` already had the focus
    // when the test began.
    expect(focus.at(-1)).toBe(false);
    off();
  });

  test('is never smaller than its minimum, nor off the screen', async () => {
    const lost = application.shell.open({ page: 'index.html', bounds: { x: 9000, y: 10, width: 700, height: 500 } });
    // The window is asked for at x = 9000 and has to end up left of 1920, with its size unchanged.
    await eventually(() => expect(lost.bounds.x).toBeLessThan(1920));
    expect(lost.bounds).toMatchObject({ width: 700, height: 500 });
    lost.destroy();

    const { window: small, page: smallPage } = await openPage({ width: 300, height: 600 });
    // Only the side that is too small grows: 300 × 600 opens as 500 × 600, and below 600 × 200
    // becomes 600 × 400.
    expect(small.bounds).toMatchObject({ width: 500, height: 600 });
    await resize(smallPage, { width: 600, height: 200 });
    await eventually(() => expect(small.bounds).toMatchObject({ width: 600, height: 400 }));
    small.destroy();
  });

  test('closes when nobody cancels, and asks each time', async () => {
    const { window: closing, page: closingPage } = await openPage();
    let asked = 0;
    const off = closing.on('close-asked', (close) => {
      asked++;
      close.cancel();
    });
    const close = () => closingPage.close({ runBeforeUnload: true }); // the same as a click on the window's close button
    // Waits for the question first, because a page that answers before it has been asked proves
    // nothing about the cancelled close.
    const closeInVain = async () => {
      const before = asked;
      await close();
      await eventually(() => expect(asked).toBeGreaterThan(before));
      await closingPage.evaluate(() => {}); // succeeds only if the page still runs
    };
    await closeInVain();
    expect(asked).toBe(1);
    await expect(closingPage.goto('https://example.org/')).rejects.toThrow(); // the page agrees to be replaced, but the shell refuses the address
    await closeInVain();
    // Still exactly one more than before, so the refused navigation asked nothing, and it did not
    // use up the question for the next close.
    expect(asked).toBe(2);
    // The keyboard shortcut takes the same path as the close button, so the listener can cancel it
    // too.
    await closingPage.keyboard.press('Control+w');
    await eventually(() => expect(asked).toBe(3));
    expect(closing.isClosed).toBe(false);

    // With the listener gone nobody cancels, so the same `close` now succeeds.
    off();
    await close();
    await eventually(() => expect(closing.isClosed).toBe(true));
    expect(application.shell.windows).not.toContain(closing);
  });

  test('closes when its page has saved and the main process has stored that, or when it takes too long', async () => {
    const stored: unknown[] = [];
    application.shell.answer('store', async (_, text) => {
      // The delay makes the order visible: a window that did not wait for the handler would put
      // `closed` before `last words`.
      await sleep(100);
      stored.push(text);
    });
    const { window: saving, page: savingPage } = await openPage();
    const { window: hanging, page: hangingPage } = await openPage();
    await savingPage.evaluate(() => {
      // A callback that fails must keep neither the next callback from running nor the window from
      // closing.
      bridge.beforeEnd(() => Promise.reject(new Error('Another part fails')));
      // Because of `void`, this callback ends without waiting for its call. The window must
      // therefore stay open until the main process has answered, not just until the callbacks are
      // done.
      bridge.beforeEnd(async () => void bridge.call('store', 'last words'));
    });
    // This promise never settles, so only a time limit can close the window.
    await hangingPage.evaluate(() => void bridge.beforeEnd(() => new Promise(() => {})));
    saving.on('closed', () => stored.push('closed'));
    saving.destroy();
    hanging.destroy();
    await eventually(() => expect([saving.isClosed, hanging.isClosed]).toEqual([true, true]));
    expect(stored.slice(0, 2)).toEqual(['last words', 'closed']);
  });

  // The actions are functions because `page` has no value yet when this table is read. `beforeAll`
  // sets it later.
  test.each<[string, 'leaving' | 'new-window', () => Promise<unknown>]>([
    [
      'a script that goes elsewhere',
      'leaving',
      () => page.evaluate(() => void (location.href = 'https://example.org/')),
    ],
    ['a script that opens a window', 'new-window', () => page.evaluate(() => void open('https://example.org/'))],
    ['a link', 'leaving', () => page.click('#link')],
    ['a link to a new window', 'new-window', () => page.click('#window-link')],
    ['a click with Ctrl', 'new-window', () => page.click('#link', { modifiers: ['Control'] })],
    ['a link in a frame', 'leaving', () => page.frameLocator('iframe').locator('a').click()],
  ])('tells of %s, and its page stays', async (_, event, act) => {
    const told = next(window, event);
    await act();
    expect(await told).toEqual(['https://example.org/']);
    expect(page.url()).toBe(window.page.url);
  });

  test('gives its page back after a reload and a crash', async () => {
    const { window: crashing, page: crashingPage } = await openPage();
    const { newPages, shell } = application;
    const box = { message: 'Still there?', buttons: ['Yes', 'No'], cancelButton: 1 };
    const question = shell.ask(crashing, box);
    // The question must be visible before the reload, so that the reload interrupts a question
    // that is really open.
    await crashingPage.getByRole('button', { name: 'Yes' }).waitFor();
    await eventually(() => expect(newPages).toContain(crashing.page.id));
    // Empties the application's own array in place, so that below it holds only the pages that
    // come after this point.
    newPages.length = 0;
    await crashingPage.reload();
    // The reload removes the question from the page, and it is then answered with `cancelButton`,
    // 1, instead of staying open.
    expect(await question).toBe(1);
    await eventually(() => expect(newPages).toEqual([crashing.page.id]));

    const crash = next(crashing, 'crashed');
    const session = await crashingPage.context().newCDPSession(crashingPage);
    void session.send('Page.crash').catch(() => {}); // the command gets no answer, because its page has crashed
    await crash;
    expect(crashing.page.isReachable).toBe(false);
    // A page that cannot be reached cannot show the question, so the answer is `cancelButton`
    // again.
    expect(await shell.ask(crashing, box)).toBe(1);
    crashing.page.reload();
    // One entry comes from the reload above and one from the reload after the crash. The page
    // keeps its id through both.
    await eventually(() => expect(newPages).toEqual([crashing.page.id, crashing.page.id]));
    expect(crashing.page.isReachable).toBe(true);
    crashing.destroy();
  });
});

test('the commands of the edit menu act on the field that has the focus', async () => {
  const { window: editing, page: editingPage } = await openPage();
  const field = await editingPage.evaluateHandle(() => {
    const input = Object.assign(document.createElement('input'), { value: 'text' });
    document.body.append(input);
    input.focus();
    return input;
  });
  const expectAfter = async (commands: EditCommand[], text: string) => {
    for (const command of commands) editing.page.edit(command);
    // `edit` is not awaited, so the field is polled until the last command has taken effect.
    await expect.poll(() => field.evaluate(({ value }) => value)).toBe(text);
  };
  // The value goes from `text` to empty, with `text` on the clipboard, then to `texttext` after
  // two pastes. Undo takes back only the second paste.
  await expectAfter(['selectAll', 'cut'], '');
  await expectAfter(['paste', 'paste'], 'texttext');
  await expectAfter(['undo'], 'text');
  editing.destroy();
});

// Each pair tells whether the key was already prevented when the page's own listener ran, and
// whether it was prevented afterwards. `[false, true]` means that the page had its turn first and
// the browser still did not get the key.
test.each([
  ['Control+p', '#link', [false, true]],
  ['F5', 'iframe', [false, true]],
  ['Control+c', '#window-link', [false, false]],
])('the browser gets %s in %s only if it is for editing, and after the page', async (keys, place, expected) => {
  const seen = await page.evaluateHandle((selector) => {
    const element = document.querySelector<HTMLElement>(selector);
    const target = element instanceof HTMLIFrameElement ? element.contentDocument?.querySelector('a') : element;
    target?.focus();
    const isPrevented = new Promise((resolve) => {
      target?.addEventListener('keydown', (event) => {
        // The page stops the event at its target, and the key must be kept from the browser
        // nevertheless.
        event.stopPropagation();
        const before = event.defaultPrevented;
        // The timeout reads the state after the event has passed its remaining listeners. The
        // press of Ctrl itself is an event of its own and is skipped.
        if (event.key !== 'Control') setTimeout(() => resolve([before, event.defaultPrevented]));
      });
    });
    // The promise is wrapped in an object because `evaluateHandle` would wait for a bare one, and
    // the key that settles it is pressed only after this call returns.
    return { isPrevented };
  }, place);
  await page.keyboard.press(keys);
  expect(await seen.evaluate(({ isPrevented }) => isPrevented)).toEqual(expected);
});

test('a link that is dropped beside a field is not opened by the browser', async () => {
  const arePrevented = await page.evaluate(() => {
    const field = document.body.appendChild(document.createElement('input'));
    const inFrame = document.querySelector('iframe')?.contentDocument?.querySelector('a');
    const prevented = [document.body, inFrame, field].map((target) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData('text/uri-list', 'https://example.org/');
      // `dispatchEvent` returns false if a listener prevented the event, so true stands for a drop
      // that the browser does not get. The field keeps its drop, because it can take the text
      // itself.
      return !target?.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    });
    field.remove();
    return prevented;
  });
  expect(arePrevented).toEqual([true, true, false]);
});

test('the developer tools open and close', async () => {
  // The tools are a target of their own with a `devtools:` address, so this needs a session of the
  // whole browser, not of one page.
  const session = await browser.newBrowserCDPSession();
  const toggle = async (areOpen: boolean) => {
    window.page.toggleDevTools();
    await eventually(async () => {
      const { targetInfos } = await session.send('Target.getTargets');
      expect(targetInfos.some(({ url }) => url.startsWith('devtools:'))).toBe(areOpen);
    });
  };
  await toggle(true);
  await toggle(false);
  // The second round shows that closing leaves the toggle ready to open the tools again.
  await toggle(true);
  await toggle(false);
});

describe('the person is asked', () => {
  test('in the window for a folder', async () => {
    // Not awaited yet, because the answer comes only after the steps below have filled in and
    // confirmed the picker in the page.
    const answer = application.shell.chooseFolder(window, 'Where?');
    await page.getByRole('textbox', { name: 'フォルダー' }).fill(application.folder);
    await page.getByRole('button', { name: '選択' }).click();
    expect(await answer).toBe(application.folder);
  });

  test('by the browser for files', async () => {
    const { shell, folder } = application;
    const files = ['index.html', 'shell.js'].map((name) => join(folder, name));
    const session = await page.context().newCDPSession(page);
    await session.send('Page.enable');
    // Plays the person: whenever the page opens a file chooser, its input gets the two files. The
    // listener is in place before the interception starts, so no chooser is missed.
    session.on('Page.fileChooserOpened', ({ backendNodeId }) =>
      session.send('DOM.setFileInputFiles', { files, backendNodeId }),
    );
    await session.send('Page.setInterceptFileChooserDialog', { enabled: true });
    expect(await shell.chooseFiles(window, { many: true, extensions: ['html', 'js'] })).toEqual(files);
    await session.send('Page.setInterceptFileChooserDialog', { enabled: false });
    expect(await shell.chooseFiles(window)).toEqual([]); // a headless browser shows no dialog
  });
});

test('a page shows images of a private scheme', async () => {
  const widths = await page.evaluate(() =>
    Promise.all(
      ['drawing://any/a%20b', 'drawing://any/other'].map(async (src) => {
        const image = Object.assign(new Image(), { src });
        // `decode` rejects for the address that gives 404. The error is dropped, so that the
        // width, 0 for an image that did not load, can still be read.
        await image.decode().catch(() => {});
        return image.naturalWidth;
      }),
    ),
  );
  expect(widths).toEqual([7, 0]);
});

test('pages of a development server have the link too', async () => {
  // Answers any path with the same bare paragraph. The page contains no script of its own, so the
  // link has to be added by the shell.
  const server = createServer((_, response) =>
    response.setHeader('content-type', 'text/html').end('<p>Developing</p>'),
  );
  await once(server.listen(0, 'localhost'), 'listening');
  const address = server.address();
  const devServer = `http://localhost:${typeof address === 'object' && address?.port}/`;
  const development = await TestApplication.start({ devServer });
  const { page: opened } = development.shell.open({ page: 'index.html', query: { a: 'b' } });
  // The page's id appears here although the page comes from another origin than the shell's own
  // server.
  await eventually(() => expect(development.newPages).toEqual([opened.id]));
  expect(opened.url).toBe(`${devServer}index.html?a=b`);
  await development.end();
  server.close();
});

test('without its browser the shell does not start', async () => {
  const start = TestApplication.start({ browser: '/nowhere/browser' });
  await expect(start).rejects.toThrow(new BrowserMissingError('/nowhere/browser'));
});
