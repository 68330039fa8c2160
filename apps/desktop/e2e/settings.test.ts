/*
 * Operates the settings pages of one application in two windows, and checks that a change made in
 * `page` reaches the files, the window `second`, new sessions and the next start. The tests also
 * write to the files directly, as an agent or an editor would, and add `mine` fields that the
 * application must carry through its own writes. Several tests damage a file or block its writes
 * for a while. They keep the sound content beforehand and put it back, because the tests after
 * them read the same files.
 */
import { readFileSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { VALID_SETTINGS_SUBPAGES } from '../src/shared/settings-pages.ts';
import { configDir } from './running-application.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { choose, flashes, openSettings, readJson, section, select, toggle } from './settings-driver.ts';
import { composer, escapeFrom, go, started, storedSession } from './window-driver.ts';

// All tests use the same application, and keep the settings of the tests before them.

let sample: RunningSample;
let page: Page;
let second: Page;

const inConfigDir = (name: string) => join(configDir(sample.home), name);
const workspaceFile = () => join(sample.workspace.rootPath, 'config.json');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (within: Page, name: string) => within.getByRole('textbox', { name, exact: true });
/**
 * Merges only the top level: `defaults` given here replaces all the defaults in the file, and does
 * not add to them.
 */
const amend = (file: string, fields: object) => writeFileSync(file, JSON.stringify({ ...readJson(file), ...fields }));
/**
 * Gives the theme's name and whether the dark variant is on, for example `['nord', true]`.
 */
const lookOf = (window: Page) =>
  window.evaluate(() => [document.documentElement.dataset.theme, document.documentElement.classList.contains('dark')]);

/**
 * Makes every write of the file fail, even for root. Replaces the file by a symbolic link to a file with the longest
 * possible name. The application first writes a temporary file beside that file. The name of this temporary file is too
 * long, so the system refuses it. Returns a function that restores the file.
 */
function refuseWrites(file: string): () => void {
  // Common file systems allow 255 bytes for a name. So the renaming below succeeds, but a name
  // with even one more character is refused.
  const target = join(dirname(file), 'x'.repeat(255));
  renameSync(file, target);
  symlinkSync(target, file);
  // Renaming onto a symbolic link replaces the link itself, so the file is back in its place with
  // its content.
  return () => renameSync(target, file);
}

beforeAll(async () => {
  sample = await startSample({
    prepare({ home, workspace }) {
      amend(join(configDir(home), 'config.json'), { mine: 1 });
      // The slug `half-written` must survive when another source is switched on later, although
      // the page does not offer to choose it here.
      amend(join(workspace.rootPath, 'config.json'), { mine: 2, defaults: { enabledSourceSlugs: ['half-written'] } });
      // The file begins with a byte order mark, which `JSON.parse` refuses. The application must
      // still read the name from it, and `readJson` works on it only after it has been written
      // anew.
      writeFileSync(join(configDir(home), 'preferences.json'), '\uFEFF{ "name": "Aki", "mine": 3 }');
    },
  });
  page = await started(await sample.application.onlyPage());
  second = await started(await sample.application.newPage(() => page.evaluate(() => window.appBridge.menuNewWindow())));
  await go(second, 'allSessions/session/cart');
  await composer(second).waitFor();
});
afterAll(() => sample.stop());

test('opening and leaving the pages writes nothing', async () => {
  const files = [inConfigDir('config.json'), inConfigDir('preferences.json'), workspaceFile()];
  const times = () => files.map((file) => statSync(file).mtimeMs);
  const before = times();
  // Entries belong to the subpages by position, so this list must keep the order of
  // `VALID_SETTINGS_SUBPAGES`. Waiting for a section proves that the page has really been drawn.
  const firstSections = [
    '通知',
    '既定設定',
    'ツールアイコン',
    '送信',
    'デフォルトソース',
    'デフォルト権限',
    'ラベル階層',
    'General',
    'メモ',
  ];
  for (const [index, subpage] of VALID_SETTINGS_SUBPAGES.entries()) {
    await openSettings(page, subpage);
    await section(page, firstSections[index] ?? '').waitFor();
  }
  // Goes back to the first page, so that the last one in the list has been left too before the
  // times are compared.
  await openSettings(page, 'app');
  await toggle(page, 'デスクトップ通知').waitFor();
  expect(times()).toEqual(before);
});

test("the application's settings are stored by keyboard, and act in another window", async () => {
  const before = readJson(inConfigDir('config.json'));
  await openSettings(page, 'app');
  await toggle(page, 'デスクトップ通知').press('Space');
  // Tab moves from the notifications switch to the next control, and Space turns that one on. It
  // is stored as `keepAwakeWhileRunning`.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await openSettings(page, 'input');
  await toggle(page, '先頭文字の自動大文字化').press('Space');
  await toggle(page, 'スペルチェック').press('Space');
  await select(page, '送信キー').press('Enter');
  // The list takes the focus only after it has opened. Keys pressed earlier would still go to the
  // trigger.
  await page.locator('[role="option"]:focus').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await openSettings(page, 'appearance');
  await toggle(page, 'ツール説明を詳細表示').press('Space');
  await expect
    .poll(() => readJson(inConfigDir('config.json')))
    .toEqual({
      ...before,
      workspaces: before.workspaces.map((entry: object) => ({ ...entry, rootPath: expect.stringMatching(/^~/) })),
      notificationsEnabled: false,
      keepAwakeWhileRunning: true,
      autoCapitalisation: false,
      spellCheck: true,
      sendMessageKey: 'cmd-enter',
      richToolDescriptions: false,
    });

  await expect.poll(() => composer(second).getAttribute('spellcheck')).toBe('true');
  await composer(second).fill('one');
  await composer(second).press('Enter');
  await second.keyboard.type('two');
  // Since messages are now sent with Ctrl or ⌘ and Enter, Enter alone only breaks the line. Had it
  // sent the message, `one` would have left the field.
  await expect.poll(() => composer(second).innerText()).toMatch(/^one\ntwo/);
  await openSettings(page, 'shortcuts');
  await expect.poll(() => section(page, 'チャット入力').textContent()).toMatch(/メッセージ送信(Ctrl|⌘)Enter改行Enter/);
});

test('themes reach the other window', async () => {
  await openSettings(page, 'appearance');
  await page.getByRole('radio', { name: 'ダーク' }).press('Enter');
  await choose(select(page, 'カラーテーマ'), 'Nord');
  await expect.poll(() => lookOf(second)).toEqual(['nord', true]);
  // The workspace has no theme of its own yet, so its entry names the theme that it takes from the
  // application.
  expect(await select(page, 'サンプル').innerText()).toBe('デフォルトを使用 (Nord)');

  await select(page, 'サンプル').click();
  await field(page, 'Search...').fill('drac');
  // A click needs exactly one match, so this also proves that the search has left a single option.
  await page.getByRole('option').click();
  // The application's theme is still Nord: the workspace's own choice wins over it, and the dark
  // variant stays on.
  for (const window of [page, second]) await expect.poll(() => lookOf(window)).toEqual(['dracula', true]);

  await openSettings(second, 'appearance');
  // The second window must show the switch before the first one changes it. Otherwise it might
  // just load the new value with the page.
  await toggle(second, '接続アイコン').waitFor();
  await toggle(page, '接続アイコン').click();
  await expect.poll(() => toggle(second, '接続アイコン').isChecked()).toBe(false);
});

test("a workspace's settings apply to its next session, and its enabled modes also to open sessions", async () => {
  const { defaults } = readJson(workspaceFile());
  await go(second, 'allSessions/session/cart');
  await openSettings(page, 'workspace');
  expect(await select(page, 'デフォルトモード').innerText()).toBe('Explore');
  await choose(select(page, 'デフォルトモード'), 'Ask');
  await toggle(page, 'Execute').click();
  // With Execute off, only Explore and Ask are left, so switching off Explore is refused. The
  // stored modes further down are therefore still `safe` and `ask`.
  await flashes(page, 'At least 2 modes required', () => toggle(page, 'Explore').click());
  await section(page, 'デフォルトソース').getByRole('switch').first().click();
  await toggle(page, 'ローカルMCPサーバー').click();
  await button('変更...').click();
  await page.getByLabel('フォルダーのパス').fill(sample.project);
  await button('選択').click();
  await button('クリア').waitFor();
  await button('編集').press('Enter');
  await field(page, 'ワークスペース名を変更').fill(' 仕事 ');
  const sound = readFileSync(workspaceFile());
  // The damaged file makes the renaming fail. The field must stay open with the typed text, spaces
  // included, so that a second Enter can succeed once the file is sound again.
  writeFileSync(workspaceFile(), '{ "half');
  await field(page, 'ワークスペース名を変更').press('Enter');
  await page.getByText('設定を保存できませんでした').waitFor();
  expect(await field(page, 'ワークスペース名を変更').inputValue()).toBe(' 仕事 ');
  writeFileSync(workspaceFile(), sound);
  await field(page, 'ワークスペース名を変更').press('Enter');
  // After success the focus returns to the button that opened the field, so work by keyboard can
  // go on from there.
  await page.locator('button:focus', { hasText: '編集' }).waitFor();
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><title>印</title><circle r="1"/></svg>';
  await page
    .locator('main input[type="file"]')
    .setInputFiles({ name: 'a.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(svg) });

  const switcher = second.getByRole('button', { name: 'Select workspace' });
  // The other window shows the new name and icon without a reload. Waiting for both also ensures
  // that the file read next contains the changes.
  await switcher.getByText('仕事').waitFor();
  await switcher.locator('img').waitFor();
  const stored = readJson(workspaceFile());
  expect(stored).toMatchObject({ mine: 2, name: '仕事', localMcpServers: { enabled: false } });
  expect(stored.defaults).toEqual({
    ...defaults,
    permissionMode: 'ask',
    cyclablePermissionModes: ['safe', 'ask'],
    enabledSourceSlugs: ['half-written', expect.any(String)],
    workingDirectory: '~/projects/shop',
  });
  expect(await page.evaluate(() => window.appBridge.createSession('sample'))).toMatchObject({
    permissionMode: 'ask',
    enabledSourceSlugs: expect.arrayContaining([stored.defaults.enabledSourceSlugs[1]]),
    workingDirectory: sample.project,
  });
  // This session was open before Execute was switched off. Shift+Tab must still go through the
  // modes that are enabled now, and land on `safe`.
  await composer(second).press('Shift+Tab');
  await expect.poll(async () => (await storedSession(second, 'cart'))?.permissionMode).toBe('safe');

  await button('クリア').click();
  await expect.poll(() => readJson(workspaceFile()).defaults).not.toHaveProperty('workingDirectory');
});

test('if a file is damaged or cannot be written, the control returns to its old value and the reason is shown', async () => {
  await openSettings(page, 'workspace');
  // Earlier tests have changed this switch, so its present value is read, not assumed.
  const allowsServers = await toggle(page, 'ローカルMCPサーバー').isChecked();
  const allowWrites = refuseWrites(workspaceFile());
  await flashes(page, '名前が長すぎます', () => toggle(page, 'ローカルMCPサーバー').click());
  await expect.poll(() => toggle(page, 'ローカルMCPサーバー').isChecked()).toBe(allowsServers);
  allowWrites();

  await openSettings(page, 'input');
  const checksSpelling = await toggle(page, 'スペルチェック').isChecked();
  const file = inConfigDir('config.json');
  const whole = readFileSync(file, 'utf8');
  writeFileSync(file, '{ half');
  // A damaged file must lead to an error, not to default values, which a later write could store
  // over the user's settings.
  await expect(page.evaluate(() => window.appBridge.getSpellCheck())).rejects.toThrow('を読み取れません');
  await flashes(page, `設定ファイル ${file} を読み取れません`, () => toggle(page, 'スペルチェック').click());
  await expect.poll(() => toggle(page, 'スペルチェック').isChecked()).toBe(checksSpelling);
  // The failed change has left even the damaged content untouched, so a user can still repair it
  // by hand.
  expect(readFileSync(file, 'utf8')).toBe('{ half');
  writeFileSync(file, whole);
});

test('the button for a missing file reports that it does not exist', async () => {
  await openSettings(page, 'permissions');
  await section(page, 'ワークスペースの追加設定').getByRole('button', { name: 'Edit' }).click();
  // The file does not exist yet. A later test creates it, so that one must not run before this
  // one.
  const missing = join(sample.workspace.rootPath, 'permissions.json');
  await flashes(page, `File not found: ${missing}`, () => button('ファイルを編集').click());
  // The dialog would otherwise cover the page for the tests that follow.
  await escapeFrom(page, 'dialog');
});

test("a request to change the workspace's permissions goes to the workspace's default model", async () => {
  const settings = readFileSync(workspaceFile());
  // Replaces all defaults of the workspace for this test. The last line writes the kept bytes
  // back.
  amend(workspaceFile(), { defaults: { model: 'claude-haiku-4-5' } });
  await openSettings(page, 'permissions');
  await section(page, 'ワークスペースの追加設定').getByRole('button', { name: 'Edit' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('!say changed');
  await page.getByRole('dialog').getByRole('button', { name: '送信' }).click();
  await page.locator('main p', { hasText: /^changed$/ }).waitFor();
  // Drops requests that offer no tools, so the last one left belongs to the agent that answered
  // the dialog.
  const turns = sample.provider.requests.flatMap(({ turn }) => (turn?.tools.length ? [turn] : []));
  expect(turns.at(-1)).toMatchObject({
    userText: expect.stringContaining('!say changed'),
    model: expect.stringContaining('haiku'),
  });
  writeFileSync(workspaceFile(), settings);
});

test('the permissions and labels pages follow their files, and report a damaged one', async () => {
  await openSettings(page, 'permissions');
  const custom = section(page, 'ワークスペースの追加設定');
  await custom.getByText('カスタム権限は設定されていません。').waitFor();
  // The page is already open and is not reloaded. The new row, and later the error, must come from
  // watching the file.
  sample.write('permissions.json', { allowedBashPatterns: ['^make'] });
  await custom.getByRole('row', { name: /\^make.*カスタム Bash パターン/ }).waitFor();
  sample.write('permissions.json', '{ half');
  await custom.getByRole('alert').waitFor();

  await openSettings(page, 'labels');
  // The page has to be there before the file changes, so that the new rule is known to arrive in
  // an open page.
  await section(page, 'ラベル階層').waitFor();
  sample.write('labels/config.json', {
    version: 1,
    labels: [{ id: 'bill', name: '請求', autoRules: [{ pattern: 'INV-' }] }],
  });
  await section(page, '自動適用ルール')
    .getByRole('row', { name: /請求.*INV-/ })
    .waitFor();
});

test('preferences: changes by others are kept, a failure keeps the typed text, and closing the window saves it', async () => {
  const file = inConfigDir('preferences.json');
  // Imitates a user who returns to the window after editing a file elsewhere.
  const regainFocus = () => page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await openSettings(page, 'preferences');
  expect(await field(page, '名前').inputValue()).toBe('Aki');
  // Someone else adds a note while the page still holds the old values. Saving the city must add
  // to this content, not replace it, and the page must then show the note.
  writeFileSync(file, JSON.stringify({ name: 'Aki', mine: 3, notes: 'From the agent' }));
  await field(page, '市区町村').fill('堺');
  await expect.poll(() => readJson(file)).toMatchObject({ mine: 3, notes: 'From the agent', location: { city: '堺' } });
  await expect.poll(() => field(page, 'メモ').inputValue()).toBe('From the agent');

  const whole = readFileSync(file, 'utf8');
  const allowWrites = refuseWrites(file);
  await flashes(page, '個人設定を保存できませんでした', () => field(page, '国').fill('日本'));
  // The failed write must not take the typed country away. It is still unsaved while the file is
  // then damaged and repaired.
  expect(await field(page, '国').inputValue()).toBe('日本');
  allowWrites();
  writeFileSync(file, '{ half');
  await regainFocus();
  await page.locator('main').getByRole('alert').getByText(file).waitFor();
  writeFileSync(file, whole);
  // Leaving the page saves the country that could not be written before. The city is still in the
  // file beside it.
  await openSettings(page, 'app');
  await expect.poll(() => readJson(file).location).toEqual({ city: '堺', country: '日本' });

  const third = await started(
    await sample.application.newPage(() => page.evaluate(() => window.appBridge.menuNewWindow())),
  );
  await openSettings(third, 'preferences');
  await field(third, '言語').fill('日本語');
  // The timer lets `evaluate` return before its window closes; otherwise the call itself could
  // fail. Nothing waits for the language to be stored first, so closing must not lose it.
  await third.evaluate(() => void setTimeout(() => window.appBridge.closeWindow()));
  await expect.poll(() => readJson(file).language).toBe('日本語');
  // The third window must be gone, because the next test expects two windows after the restart.
  await sample.application.waitForPages(2);
});

test('all settings are kept after a restart', async () => {
  const toggles = [
    ['app', 'デスクトップ通知'],
    ['input', 'スペルチェック'],
    ['appearance', '接続アイコン'],
    ['workspace', 'Execute'],
  ] as const;
  await openSettings(page, 'appearance');
  await choose(select(page, 'カラーテーマ'), 'Nord');
  const chosen: boolean[] = [];
  for (const [subpage, name] of toggles) {
    await openSettings(page, subpage);
    // Stores the value that the click on the next line will produce. Each switch is inverted, so
    // one that merely kept its earlier value fails.
    chosen.push(!(await toggle(page, name).isChecked()));
    await toggle(page, name).click();
  }
  const look = await lookOf(page);

  await sample.restart();
  // The old windows serve as defaults only for the type checker, which cannot know that the array
  // has two entries.
  const [first = page, other = second] = await sample.application.waitForPages(2);
  [page, second] = [await started(first), await started(other)];
  await expect.poll(() => lookOf(page)).toEqual(look);
  for (const [index, [subpage, name]] of toggles.entries()) {
    await openSettings(page, subpage);
    // The name is the message of the failure, and tells which switch was not kept.
    expect(await toggle(page, name).isChecked(), name).toBe(chosen[index]);
  }
});

test("a row's menu opens its page in a new window", async () => {
  await openSettings(page, 'workspace');
  await page.getByRole('button', { name: /^ショートカット/ }).click({ button: 'right' });
  // The click names no entry, so it also requires that the menu has exactly one.
  const opened = await sample.application.newPage(() => page.getByRole('menuitem').click());
  await section(opened, 'リスト操作').waitFor();
  await section(page, 'モード切り替え').waitFor();
});
