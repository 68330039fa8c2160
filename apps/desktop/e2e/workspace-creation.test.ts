/*
 * Tests how workspaces are created and opened, in one running sample application that all tests
 * share. A test opens the dialog with add, usually picks a folder with browseTo, and submits. It
 * then compares the window with expectShown or, where the application refuses, reads the alert and
 * checks that the folder was left alone. Each test begins at the workspace menu, so the dialog
 * must be closed when a test ends.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningSample, startSample } from './sample-home.ts';
import { started } from './window-driver.ts';

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample({ withSessions: false });
  page = await started(await sample.application.onlyPage());
});
afterAll(() => sample.stop());

/**
 * Functions and not fixed locators, because page is only set in beforeAll.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const nameField = () => page.getByLabel('ワークスペース名');
const alertText = () => page.getByRole('dialog').getByRole('alert').innerText();

async function add(way: string): Promise<void> {
  await page.getByRole('button', { name: 'Select workspace' }).click();
  await page.getByRole('menuitem', { name: 'ワークスペースを追加...' }).click();
  await page.getByRole('button', { name: way }).click();
}

async function browseTo(folder: string): Promise<void> {
  await button('参照').click();
  await page.getByLabel('フォルダーのパス').fill(folder);
  await button('選択').click();
  // Waits until the dialog shows the chosen path, so that the next step does not submit with the
  // previous folder.
  await page.getByTitle(folder, { exact: true }).waitFor();
}

async function expectShown(name: string, rootPath: string): Promise<void> {
  // Asks the application which workspace belongs to this window. While there is none, the result
  // is undefined, the comparison fails and the poll tries again. The switcher is polled
  // separately, because it may be updated later.
  const shown = () =>
    page.evaluate(async () => {
      const id = await window.appBridge.getWindowWorkspace();
      return (await window.appBridge.getWorkspaces()).find((workspace) => workspace.id === id);
    });
  await expect.poll(shown).toMatchObject({ name, rootPath });
  await expect.poll(() => page.getByRole('button', { name: 'Select workspace' }).innerText()).toContain(name);
}

function makeFolder(...path: string[]): string {
  const folder = join(sample.home, ...path);
  mkdirSync(folder, { recursive: true });
  return folder;
}

test('workspaces with Japanese names get numbered folders, and the window switches to them', async () => {
  // The entries keep the order in which they are written, so 仕事 comes first and gets "workspace",
  // and 趣味 gets the next free folder, "workspace-2".
  for (const [name, folder] of Object.entries({ 仕事: 'workspace', 趣味: 'workspace-2' })) {
    await add('新規作成');
    await nameField().fill(name);
    await nameField().press('Enter');
    await expectShown(name, join(sample.home, '.zorva-agent', 'workspaces', folder));
  }
});

test('the name is checked in the chosen folder, and a failure is shown', async () => {
  const taken = makeFolder('places', 'taken');
  await add('新規作成');
  await nameField().fill('Private');
  // The check uses the name in lower case, so "Private" clashes with the sample's existing
  // "private".
  await expect.poll(alertText).toBe('A workspace named "private" already exists');
  expect(await button('作成').isDisabled()).toBe(true);

  await page.getByText('場所を選択', { exact: true }).click();
  await browseTo(join(sample.home, 'places'));
  await nameField().fill('Taken');
  await nameField().press('Enter'); // Submits the form before the delayed check has run.
  await expect.poll(alertText).toBe('A workspace named "taken" already exists');
  // The folder existed before and was empty. A refused creation must not write settings into it.
  expect(existsSync(join(taken, 'config.json'))).toBe(false);

  // Puts a file in place of the folder, because root can also write to a folder without permissions.
  const blocked = makeFolder('blocked');
  // The folder must exist while it is being chosen, and is replaced only afterwards. Creating a
  // workspace below a plain file then fails, and the alert must name the path.
  await browseTo(blocked);
  rmSync(blocked, { recursive: true });
  writeFileSync(blocked, '');
  await nameField().fill('Private');
  await button('作成').click();
  await expect.poll(alertText).toContain(blocked);

  // The failure has left the dialog open with the name still filled in, so only the place changes.
  // "Private" is free here, although it is taken in the default place.
  await browseTo(join(sample.home, 'places'));
  await button('作成').click();
  await expectShown('Private', join(sample.home, 'places', 'private'));
});

test('an existing folder is opened, unless it contains a config.json of something else', async () => {
  const config = join(makeFolder('site'), 'config.json');
  writeFileSync(config, '{"name":"site"}');
  await add('フォルダを開く');
  await browseTo(join(sample.home, 'site'));
  await button('開く').click();
  await expect.poll(alertText).toContain('別のプログラムのファイル');
  expect(readFileSync(config, 'utf8')).toBe('{"name":"site"}');

  await browseTo(sample.project);
  await button('開く').click();
  await expectShown('shop', sample.project);

  // Only a typed name renames the workspace. The folder's name, which the field suggests, does not.
  for (const typed of ['店', '']) {
    await add('フォルダを開く');
    await browseTo(sample.project);
    if (typed) await nameField().fill(typed);
    await button('開く').click();
    // In the second round the window already shows the expected workspace, so expectShown alone
    // would pass before the dialog has done its work.
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await expectShown('店', sample.project);
  }
});

test("a folder with a workspace's settings is opened only after a yes, because they decide what agents may do", async () => {
  const folder = makeFolder('received');
  const settings = { id: 'ws_1', name: 'received', slug: 'received', createdAt: 1 };
  writeFileSync(
    join(folder, 'config.json'),
    JSON.stringify({ ...settings, defaults: { permissionMode: 'allow-all' } }),
  );
  const question = page.getByRole('alertdialog', { name: 'このフォルダを信頼しますか？' });
  await add('フォルダを開く');
  await browseTo(folder);
  await button('開く').click();
  await question.getByRole('button', { name: 'キャンセル' }).click();
  await question.waitFor({ state: 'detached' });
  // Cancelling must leave the folder as it was, without the subfolder for sessions.
  expect(existsSync(join(folder, 'sessions'))).toBe(false);

  // The dialog keeps the chosen folder after the cancel, so it can be submitted again directly.
  await button('開く').click();
  await question.getByRole('button', { name: '信頼して開く' }).click();
  await expectShown('received', folder);
});

test('closing and going back ask before discarding a typed name', async () => {
  const question = page.getByRole('alertdialog', { name: '入力した内容を破棄しますか？' });
  await add('新規作成');
  await nameField().fill('旅行');
  await page.keyboard.press('Escape');
  await question.getByRole('button', { name: 'キャンセル' }).click();
  await button('戻る').click();
  await question.getByRole('button', { name: 'キャンセル' }).click();
  // Escape and the back button have both asked, and both were cancelled, so the typed name must
  // still be there.
  expect(await nameField().inputValue()).toBe('旅行');
  await button('Close').click();
  await question.getByRole('button', { name: '破棄' }).click();
  await nameField().waitFor({ state: 'detached' });
});
