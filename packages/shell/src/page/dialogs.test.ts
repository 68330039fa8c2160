/*
 * Tests the shell's dialogs in a real Chromium against a page that works against them. The page
 * modules are bundled once and injected ahead of the page's own scripts, and a fresh load before
 * each test resets all state in the page. Tests open a dialog inside the page, drive it with real
 * keys and clicks, and then read its answer. After each test a shared check demands that the page
 * saw none of the events, that its field has the focus again and that no dialog is left, so a test
 * must answer whatever it opens.
 */
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { findBrowser } from '../browser/find-browser.ts';
import type { FolderListing, MessageBox } from '../types.ts';

declare const shell: typeof import('./browser-habits.ts') &
  typeof import('./dialog.ts') &
  typeof import('./folder-picker.ts') &
  typeof import('./message-box.ts');
/**
 * Runs in Node, through `exposeFunction`. The picker also passes `isNew`, which this type leaves
 * out but the call still carries over.
 */
declare const list: (folder: string) => Promise<FolderListing>;

/**
 * A page whose styles, modal dialog, focus trap and key listeners would affect the shell's dialogs if these were not
 * separate.
 */
const pages = {
  '/': `<!doctype html>
    <style>
      * { font-size: 40px !important; color: red !important; pointer-events: none !important; }
      shell-dialog, dialog:not(#own), button { display: none !important; }
    </style>
    <dialog id="own"><input id="field" value="text" /></dialog>
    <script src="/page.js"></script>`,
  '/page.js': `
    window.seen = [];
    const see = (event) => { seen.push(event.type); event.preventDefault(); };
    addEventListener('keydown', see, true);
    for (const type of ['pointerdown', 'click', 'paste']) document.addEventListener(type, see);
    document.addEventListener('focusin', (event) => own.contains(event.target) || field.focus());
    own.showModal();
    field.focus();`,
};
/**
 * Inline styles are allowed but inline scripts are not, which is why the page's script is served
 * under a path of its own.
 */
const policy = "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'";

let browser: Browser;
let page: Page;

beforeAll(async () => {
  const modules = ['browser-habits', 'dialog', 'folder-picker', 'message-box'].map(
    (name) => `export * from './${name}.ts';`,
  );
  const { outputFiles } = await build({
    stdin: { contents: modules.join('\n'), resolveDir: import.meta.dirname },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'shell',
  });
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', chromiumSandbox: false });
  page = await browser.newPage({ viewport: { width: 700, height: 500 } });
  // The `lastKey` listener is registered before the shell's own, so it gets each keydown even if a
  // later listener stops the event. It keeps the event object itself, so `defaultPrevented` can be
  // read once all listeners have run.
  await page.addInitScript(`${outputFiles[0]?.text}
    globalThis.shell = shell;
    addEventListener('keydown', (event) => { globalThis.lastKey = event; }, true);
    shell.dropBrowserHabits(() => {}, false);
    shell.giveKeysToDialogs();`);
  // Lets the picker work on real folders. An error thrown in Node rejects the promise in the page,
  // and its message reaches the picker.
  await page.exposeFunction('list', listFolder);
  for (const [path, body] of Object.entries(pages)) {
    const contentType = path.endsWith('.js') ? 'text/javascript' : 'text/html';
    const headers = { 'content-security-policy': policy };
    // Requests are answered by the test process itself, so no server has to run.
    await page.route(`http://app.localhost${path}`, (route) => route.fulfill({ body, contentType, headers }));
  }
});
beforeEach(() => page.goto('http://app.localhost/'));
afterEach(async () => {
  // `seen` must be empty although the page listens in the capture phase too: a single entry means
  // that a key, click or paste meant for a dialog got through to the page.
  const state = await page.evaluate(
    '[seen, own.open && document.activeElement.id, document.querySelectorAll("shell-dialog").length]',
  );
  expect(state, 'what the page saw, where the focus is, open dialogs').toEqual([[], 'field', 0]);
});
afterAll(() => browser.close());

/** Shows a box in the page. The returned function waits until the box is answered, and returns the answer. */
async function showBox(box: MessageBox): Promise<() => Promise<number>> {
  const open = await openDialogs();
  // The promise is wrapped in an object because `evaluateHandle` waits for a returned promise, and
  // this one resolves only when the box is answered. For the same reason `showBox` returns a
  // function and not the promise.
  const shown = await page.evaluateHandle((asked) => ({ answer: shell.showMessageBox(asked) }), box);
  await expect.poll(openDialogs).toBe(open + 1);
  return () => shown.evaluate(({ answer }) => answer);
}

const openDialogs = () => page.locator('shell-dialog').count();

describe('showMessageBox', () => {
  const box: MessageBox = {
    message: '保存しますか？',
    buttons: ['保存', '保存しない', '戻る'],
    defaultButton: 1,
    cancelButton: 2,
  };

  test.each([
    [['Enter'], 1],
    [['Space'], 1],
    [['ArrowRight', 'Enter'], 2],
    [['ArrowRight', 'ArrowDown', 'Enter'], 0],
    [['ArrowLeft', 'ArrowUp', 'Enter'], 2],
    [['Tab', 'Enter'], 2],
    [['Escape'], 2],
  ])('%j answers %i', async (keys, expected) => {
    // The focus starts on button 1 and wraps at both ends of the three buttons. Right and down go
    // from 1 to 2 and then to 0; left and up go from 1 to 0 and then to 2.
    const answer = await showBox(box);
    for (const key of keys) await page.keyboard.press(key);
    expect(await answer()).toBe(expected);
  });

  test('returns the focus to the element to which the page was about to move it', async () => {
    await page.evaluate(() => {
      const [menu, opener] = [document.createElement('input'), document.createElement('input')];
      document.querySelector('#own')?.append(menu, opener);
      opener.id = 'opener';
      menu.focus();
      // Runs after the box has been asked for, while `menu` still counted as the focused element.
      // Returning the focus to `menu` would fail, since it is gone by then.
      setTimeout(() => {
        menu.remove();
        opener.focus();
      });
      void shell.showMessageBox({ message: '?', buttons: ['OK'] });
    });
    await page.getByRole('button', { name: 'OK' }).press('Enter');
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('opener');
    // Restores the state that the check after each test expects, with the focus in `field`.
    await page.evaluate(() => document.querySelector('#opener')?.remove());
    await page.evaluate(() => document.querySelector<HTMLElement>('#field')?.focus());
  });

  test('blocks the shortcuts of the browser, but not copying', async () => {
    const answer = await showBox(box);
    const isPrevented = [];
    for (const key of ['Control+r', 'F5', 'Control+Tab', 'Control+c']) {
      await page.keyboard.press(key);
      // In a combination such as Control+r the second key is pressed last, so `lastKey` holds the
      // event of that key and not that of Control.
      isPrevented.push(await page.evaluate('lastKey.defaultPrevented'));
    }
    expect(isPrevented).toEqual([true, true, true, false]);
    await page.keyboard.press('Escape');
    expect(await answer()).toBe(2);
  });

  test('the mouse answers, and a click on the text leaves the keys working', async () => {
    let answer = await showBox(box);
    await page.getByText('保存しない').click();
    expect(await answer()).toBe(1);
    answer = await showBox(box);
    // A click on plain text normally takes the focus away from a button. Enter must still give the
    // default answer, 1.
    await page.getByText('保存しますか？').click();
    await page.keyboard.press('Enter');
    expect(await answer()).toBe(1);
  });

  test('each of several boxes answers for itself, the latest first', async () => {
    // Opened one after another, so the last is on top. Escape gives it 2, Enter gives the middle
    // one 1, and the left arrow moves the first from button 1 to 0, hence `[0, 1, 2]`.
    const boxes = [await showBox(box), await showBox(box), await showBox(box)];
    await page.keyboard.press('Escape');
    expect(await openDialogs()).toBe(2);
    await page.keyboard.down('Enter');
    await page.keyboard.down('Enter'); // the repeated event of a key that is held down; it must not answer the next box
    await page.keyboard.up('Enter');
    expect(await openDialogs()).toBe(1);
    await page.keyboard.press('ArrowLeft');
    await page.keyboard.press('Enter');
    expect(await Promise.all(boxes.map((answer) => answer()))).toEqual([0, 1, 2]);
  });

  test('is announced with its text, and keeps heading and buttons in sight however long that is', async () => {
    const detail = 'とても長い説明です。'.repeat(200);
    const answer = await showBox({ title: '確認', message: '続けますか？', detail, buttons: ['はい'] });
    // The accessibility tree shows what a screen reader is given: the title as the name, and the
    // message within the description.
    const devtools = await page.context().newCDPSession(page);
    const { nodes } = await devtools.send('Accessibility.getFullAXTree');
    const alert = nodes.find((node) => node.role?.value === 'alertdialog');
    expect([alert?.name?.value, alert?.description?.value]).toEqual(['確認', expect.stringContaining('続けますか？')]);
    const heading = await page.getByRole('heading').boundingBox();
    const button = await page.getByRole('button').boundingBox();
    expect(heading?.y).toBeGreaterThan(0);
    // 500 is the height of the viewport, so the button's lower edge must lie inside the window
    // despite the long text.
    expect(button && button.y + button.height).toBeLessThan(500);
    await page.keyboard.press('Enter');
    expect(await answer()).toBe(0);
  });
});

describe('showFolderPicker', () => {
  let dir: string;
  let answer: () => Promise<string | null>;
  const path = () => page.getByLabel('フォルダーのパス');
  const press = (name: string) => page.getByRole('button', { name }).click();

  beforeEach(async () => {
    // The listing returns real paths. If the temporary folder is reached through a symbolic link,
    // comparisons with an unresolved path would fail.
    dir = realpathSync(mkdtempSync(join(tmpdir(), 'folder picker-')));
    // The double space is deliberate: an option's `text` and default `value` collapse it, so a
    // path built from those would name another folder.
    for (const folder of ['a', '企画 書/下  書き']) mkdirSync(join(dir, folder), { recursive: true });
    const shown = await page.evaluateHandle((start) => ({ answer: shell.showFolderPicker('場所', start, list) }), dir);
    answer = () => shown.evaluate((picker) => picker.answer);
    // Keys pressed before the first listing arrives would meet an empty list.
    await page.getByRole('option').first().waitFor();
  });
  afterEach(() => rmSync(dir, { recursive: true }));

  test('goes through folders by keyboard and mouse', async () => {
    for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
    await page.getByRole('option', { name: '下' }).dblclick();
    // The opened folder has no subfolders, so the emptied list is the sign that its listing has
    // arrived.
    await page.getByRole('option').waitFor({ state: 'detached' });
    expect(await path().inputValue()).toBe(join(dir, '企画 書/下  書き'));
    await press('上のフォルダーへ');
    await page.getByRole('option').waitFor();
    await press('選択');
    expect(await answer()).toBe(join(dir, '企画 書'));
  });

  test('chooses the marked folder, and the shown one when none is marked', async () => {
    for (const [key, folder] of [
      ['ArrowDown', 'a'],
      ['ArrowUp', ''],
      ['ArrowDown', 'a'],
      ['ArrowDown', '企画 書'],
      ['ArrowUp', 'a'],
      ['ArrowUp', ''],
    ] as const) {
      // Arrow up from the first name marks nothing, and the field then shows the listed folder
      // itself: `join(dir, '')` is `dir`.
      await page.keyboard.press(key);
      expect(await path().inputValue()).toBe(join(dir, folder));
    }
    await press('選択');
    expect(await answer()).toBe(dir);
  });

  test('chooses a typed folder by the path of its listing, and nothing that cannot be listed', async () => {
    await path().fill(join(dir, 'missing'));
    await press('選択');
    await page.getByRole('alert').filter({ hasText: 'ENOENT' }).waitFor();
    // A failed listing leaves the previous one in place.
    expect(await page.getByRole('option').allTextContents()).toEqual(['a', '企画 書']);
    await path().fill(`${dir}/a/../企画 書/`);
    await press('選択');
    expect(await answer()).toBe(join(dir, '企画 書'));
  });

  test('makes a folder that was typed, opens it, and says why one cannot be made', async () => {
    const make = page.getByRole('button', { name: '新規作成' });
    expect(await make.isDisabled()).toBe(true);
    await path().fill(join(dir, 'a'));
    await make.click();
    await page.getByRole('alert').filter({ hasText: 'EEXIST' }).waitFor();
    await path().fill(join(dir, 'a/new'));
    await make.click();
    // The button turns off again only when the new folder has been listed, so this waits until it
    // is open.
    await expect.poll(() => make.isDisabled()).toBe(true);
    await press('選択');
    expect(await answer()).toBe(join(dir, 'a/new'));
  });

  test('leaves Enter and Escape to the input method while it composes', async () => {
    await path().fill('');
    const devtools = await page.context().newCDPSession(page);
    await devtools.send('Input.imeSetComposition', { text: 'きかく', selectionStart: 3, selectionEnd: 3 });
    for (const key of ['Enter', 'Escape']) await page.keyboard.press(key);
    expect(await openDialogs()).toBe(1);
    // Commits the composition, replacing the composed text. From here on Escape belongs to the
    // dialog again.
    await page.keyboard.insertText('企画');
    expect(await path().inputValue()).toBe('企画');
    await page.keyboard.press('Escape');
    expect(await answer()).toBe(null);
  });

  test('a slow folder neither replaces what was typed meanwhile nor the folder that was asked for after it', async () => {
    // Closes the picker from `beforeEach`, because this test needs one whose listings it can hold
    // back.
    await page.keyboard.press('Escape');
    const picker = await page.evaluateHandle(() => {
      const release: Record<string, () => void> = {};
      const slowly = (folder: string) =>
        new Promise<FolderListing>((resolve) => {
          // A later request for the same folder replaces this entry, so `release` answers the
          // newest one.
          release[folder] = () => resolve({ path: folder, parent: null, folders: [`in ${folder}`] });
        });
      return { release, answer: shell.showFolderPicker('場所', '/start', slowly) };
    });
    const release = (folder: string) => picker.evaluate((shown, at) => shown.release[at]?.(), folder);
    await path().fill('/one');
    await release('/start');
    expect(await path().inputValue()).toBe('/one');
    await path().press('Enter');
    await path().fill('/two');
    await path().press('Enter');
    // Answered in reverse order: `/one` arrives last but was asked for first, so it must be
    // ignored.
    await release('/two');
    await release('/one');
    expect(await page.getByRole('option').allTextContents()).toEqual(['in /two']);
    await press('選択');
    // Choosing lists the folder once more, and that second request needs its own release.
    await release('/two');
    expect(await picker.evaluate((shown) => shown.answer)).toBe('/two');
  });
});

function listFolder(folder: string, isNew: boolean): FolderListing {
  // Without `recursive`, an existing folder makes this throw `EEXIST`, which a test relies on.
  if (isNew) mkdirSync(folder);
  const path = realpathSync(folder);
  return { path, parent: dirname(path), folders: readdirSync(path).toSorted() };
}
