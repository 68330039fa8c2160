/*
 * Types into chats, settings and forms, ends or reloads the application, and checks that the words
 * are back. With an orderly end, the application can still save on its way out. Before a SIGKILL,
 * the tests wait until the files contain the text, because nothing can be saved afterwards. All
 * tests share one home folder, and text from one test can still be there in the next. After a
 * restart they read `sample.application` again. The last test ends the application and does not
 * restart it.
 */
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { loadSession } from '@zorva-agent/shared/sessions';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { configDir } from './running-application.ts';
import { startSample, type RunningSample } from './sample-home.ts';
import { openSettings } from './settings-driver.ts';
import { composer, escapeFrom, go, started, untilShown } from './window-driver.ts';

// Tests that typed text is still there after a restart, even if the application ends before its regular save.

let sample: RunningSample;

beforeAll(async () => {
  sample = await startSample();
});
afterAll(() => sample?.stop());

/** Ignores the field in a sidebar that is still closing. */
const notes = (page: Page) => page.locator('[data-region]:not([inert])').getByLabel('メモ', { exact: true });
/**
 * The match is exact, so that longer labels containing the same word are not found.
 */
const city = (page: Page) => page.getByLabel('市区町村', { exact: true });

/**
 * Also opens the sidebar, so that callers can use the message field and the notes right away.
 */
async function showChat(page: Page): Promise<void> {
  await go(page, 'allSessions/session/cart');
  await untilShown(page, 'cart');
  if (!(await notes(page).isVisible())) await page.getByRole('button', { name: 'サイドバーを開く' }).last().click();
  await expect.poll(() => notes(page).isEnabled()).toBe(true);
}

async function showPreferences(page: Page): Promise<void> {
  await openSettings(page, 'preferences');
  await city(page).waitFor();
}

// Each row has a name and the action that ends the application. `runBeforeUnload` is needed in the
// last one, because closing a page from a test otherwise skips its handlers for unloading.
test.each<[string, (page: Page) => unknown]>([
  ['Ctrl+Q', (page) => page.keyboard.press('Control+q')],
  ['SIGTERM', () => sample.application.process.kill('SIGTERM')],
  [
    'closing each window',
    () => Promise.all(sample.application.pages().map((page) => page.close({ runBeforeUnload: true }))),
  ],
])('nothing typed is lost at %s', async (way, end) => {
  const { application } = sample;
  // The default is evaluated only if no window is open yet, and then waits for one.
  const [chat = await application.onlyPage()] = application.pages();
  await started(chat);
  // A second window is used so that both have unsaved text at the moment of the end.
  const settings = await started(
    await application.newPage(() => chat.evaluate(() => window.appBridge.menuNewWindow())),
  );
  await showChat(chat);
  await showPreferences(settings);

  // Listens before anything ends the process, because the event occurs only once.
  const hasEnded = once(application.process, 'exit');
  // The texts contain the name of the row, so text that is left from an earlier row cannot satisfy
  // the expectations.
  await city(settings).fill(`City at ${way}`);
  await notes(chat).fill(`Notes at ${way}`);
  await composer(chat).fill(`Message at ${way}`);
  void Promise.resolve(end(chat)).catch(() => {}); // This call fails, because the page closes before it can answer.
  // These are the exit code and the signal. A process that SIGTERM had simply killed would give
  // null and "SIGTERM" instead.
  expect(await hasEnded).toEqual([0, null]);

  await sample.restart();
  await expect.poll(() => sample.application.pages().length).toBeGreaterThan(0);
  // One or two windows may come back, and either will do. The poll has made sure that there is
  // one, so the default is not used.
  const [page = chat] = sample.application.pages();
  await started(page);
  await showChat(page);
  await expect.poll(() => composer(page).textContent()).toBe(`Message at ${way}`);
  await expect.poll(() => notes(page).inputValue()).toBe(`Notes at ${way}`);
  await showPreferences(page);
  await expect.poll(() => city(page).inputValue()).toBe(`City at ${way}`);
});

test('a reload keeps the typed text, and quitting also keeps a word that is still being composed', async () => {
  const { application } = sample;
  const [page = await application.onlyPage()] = application.pages();
  await showChat(await started(page));
  await notes(page).fill('Notes at a reload');
  // The space at the end is intended: the draft must come back without being trimmed.
  await composer(page).fill('Message at a reload ');
  await page.reload();
  await started(page);
  await expect.poll(() => composer(page).textContent()).toBe('Message at a reload ');
  await expect.poll(() => notes(page).inputValue()).toBe('Notes at a reload');

  // The composition goes to the element with the focus, which the reload has taken away.
  await composer(page).focus();
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Input.imeSetComposition', { text: '変換中', selectionStart: 3, selectionEnd: 3 });
  await application.quit();
  // Reads the file, because the application has ended. The draft also contains the earlier
  // message, so only a part of it is compared.
  const stored = readFileSync(join(configDir(sample.home), 'drafts.json'), 'utf8');
  expect(JSON.parse(stored).drafts.cart).toContain('変換中');
});

test('forms with a submit button keep their text after a restart, and a new workspace name is saved', async () => {
  // Opens the form in the same way before and after the restart, and returns its field without
  // submitting anything.
  const dashboardForm = async (page: Page) => {
    await go(page, 'agents');
    await page.getByRole('button', { name: '新規エージェント' }).click();
    return page.locator('main').getByRole('textbox', { name: '名前', exact: true });
  };
  // This field is an editable element, not an input, so its text is read with `textContent`.
  const editPopover = async (page: Page) => {
    await showPreferences(page);
    await page.getByRole('button', { name: 'Edit', exact: true }).click();
    return page.getByRole('dialog').locator('[role="textbox"][contenteditable]');
  };
  const restart = async () => {
    await sample.restart();
    await expect.poll(() => sample.application.pages().length).toBeGreaterThan(0);
    const [page = await sample.application.onlyPage()] = sample.application.pages();
    return started(page);
  };

  let page = await restart();
  await (await dashboardForm(page)).fill('Half an agent');
  await (await editPopover(page)).fill('Half an edit');
  // Closes the pop-up without submitting it. The text has to survive this as well as the restart.
  await escapeFrom(page, 'dialog');
  await openSettings(page, 'workspace');
  await page.getByRole('button', { name: '編集', exact: true }).click();
  // The name is neither confirmed nor left before the restart. Unlike the two drafts, it must
  // become the real name of the workspace.
  await page.getByRole('textbox', { name: 'ワークスペース名を変更' }).fill('Renamed');

  page = await restart();
  expect(await (await dashboardForm(page)).inputValue()).toBe('Half an agent');
  expect(await (await editPopover(page)).textContent()).toBe('Half an edit');
  expect(await page.evaluate(async () => (await window.appBridge.getWorkspaces())[0]?.name)).toBe('Renamed');
});

const attached = (page: Page) => page.getByRole('list', { name: '添付ファイル' }).getByRole('listitem');

/**
 * With a file name, the text is pasted as a file, otherwise as plain text. Both values are passed
 * as arguments, because the inner function runs in the page and cannot see the variables of the
 * test.
 */
async function paste(page: Page, text: string, fileName?: string): Promise<void> {
  await composer(page).evaluate(
    (field, [text, fileName]) => {
      const clipboardData = new DataTransfer();
      if (fileName) clipboardData.items.add(new File([text], fileName, { type: 'text/plain' }));
      else clipboardData.setData('text/plain', text);
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    },
    [text, fileName] as const,
  );
}

test('attachments are still there after a kill, and leave no file behind when they are removed or sent', async () => {
  const folder = join(configDir(sample.home), 'drafts', 'cart');
  // Leaves out temporary files, because a kill during the write loses them.
  const files = () => (existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith('.json')).length : 0);
  const open = async () => {
    await sample.restart();
    const page = await started(await sample.application.onlyPage());
    await showChat(page);
    return page;
  };
  let page = await open();
  // Removes the text that earlier tests have left in this session.
  await composer(page).fill('');
  // 13 characters times 2000 gives 26,000, long enough for the application to turn the text into
  // an attachment.
  await paste(page, 'A long story\n'.repeat(2000));
  await paste(page, 'one,two', 'table.csv');
  await paste(page, 'three', 'notes.txt');
  // All three files must be complete before the kill, which gives the application no time to
  // write.
  await expect.poll(files).toBe(3);
  await sample.application.quit('SIGKILL');

  page = await open();
  // The attachments must also return in the order in which they were pasted.
  await expect
    .poll(() => attached(page).allInnerTexts())
    .toEqual([
      expect.stringContaining('pasted-text-1.txt'),
      expect.stringContaining('table.csv'),
      expect.stringContaining('notes.txt'),
    ]);
  await page.getByRole('button', { name: 'table.csv を外す' }).click({ force: true });
  await expect.poll(files).toBe(2);
  await composer(page).fill('!say Read');
  await composer(page).press('Enter');
  // Sending must remove the folder itself and not just the files in it.
  await expect.poll(() => existsSync(folder)).toBe(false);
  const sent = loadSession(sample.workspace.rootPath, 'cart')?.messages.find(({ content }) => content === '!say Read');
  // The sizes show that the contents survived the kill: 26,000 for the long text and 5 for
  // "three". The removed table is missing.
  expect(sent?.attachments?.map(({ name, size }) => [name, size])).toEqual([
    ['pasted-text-1.txt', 26_000],
    ['notes.txt', 5],
  ]);
  // Another restart shows that the sent attachments do not come back as a draft.
  page = await open();
  expect(await attached(page).count()).toBe(0);
});

test('the start after a kill shows the session in which the user was writing', async () => {
  const draftsFile = join(configDir(sample.home), 'drafts.json');
  const windowsFile = join(sample.home, '.zorva-agent/window-state.json');
  const page = await started(await sample.application.onlyPage());
  // Writes in several sessions, because a rare save could by chance follow a single one.
  for (const id of ['sales', 'notice', 'images']) {
    await go(page, `allSessions/session/${id}`);
    await composer(page).fill(`Half a message to ${id}`);
    await expect.poll(() => readFileSync(draftsFile, 'utf8')).toContain(`Half a message to ${id}`);
    // The limit of one second requires the window's session to be saved soon after the change, not
    // just at some later time.
    await expect.poll(() => readFileSync(windowsFile, 'utf8'), { timeout: 1000 }).toContain(id);
  }
  await sample.application.quit('SIGKILL');
  await sample.restart();
  const again = await started(await sample.application.onlyPage());
  // "images" was the last of the three sessions, so its draft must be the one on screen.
  await expect.poll(() => composer(again).textContent()).toBe('Half a message to images');
});

test('if something cannot be saved, Ctrl+Q asks first', async () => {
  const { application, home } = sample;
  const page = await started(await application.onlyPage());
  await showChat(page);
  const obstacle = join(configDir(home), 'drafts');
  // The folder from earlier tests has to go first, because the file takes its place. Saving an
  // attachment then fails.
  rmSync(obstacle, { recursive: true, force: true });
  writeFileSync(obstacle, 'No folder can be created here');
  await paste(page, 'one', 'table.csv');
  // It is enough that the button exists. It does not have to be visible.
  await page.getByRole('button', { name: 'table.csv を外す' }).waitFor({ state: 'attached' });
  const answer = async (name: string) => {
    await page.keyboard.press('Control+q');
    await page.getByRole('alertdialog').getByRole('button', { name }).click();
  };
  await answer('終了しない');
  // Waits until the first question is gone, so that the next answer cannot click in the old
  // dialog.
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  // The first answer must leave the application running, so the exit is awaited only from here on.
  const hasEnded = once(application.process, 'exit');
  await answer('保存せずに終了');
  expect(await hasEnded).toEqual([0, null]);
  rmSync(obstacle);
});
