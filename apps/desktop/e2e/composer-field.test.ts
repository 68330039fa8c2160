/*
 * Types into the message field of one running application and checks the text of the field, its
 * menus and the requests that reach the model. All tests share one sample, one driver and the
 * session `cart`. Only the field is cleared between them: sent messages, the session's settings
 * and files in the project remain, so `zebra.ts` from one test is found by later ones. Tests that
 * send a message wait at their end until the session is idle, so the next test does not start
 * during a turn.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { ComposerDriver } from './composer-driver.ts';
import { startSample, type RunningSample } from './sample-home.ts';
import { storedSession } from './window-driver.ts';

let sample: RunningSample;
let composer: ComposerDriver;

/**
 * A function, because `composer` has no value before `beforeAll` has run.
 */
const menu = () => composer.page.locator('[data-inline-menu]');
const placeholder = () => composer.page.locator('[data-slot=placeholder]');

beforeAll(async () => {
  sample = await startSample();
  composer = await ComposerDriver.attach(sample);
  await composer.visit('cart');
  // Sets a known mode that later checks rely on: the first test expects it unchanged, and the test
  // of "/" expects it to become `safe`.
  await composer.page.evaluate(() =>
    window.appBridge.sessionCommand('cart', { type: 'setPermissionMode', mode: 'ask' }),
  );
});
afterAll(() => sample?.stop());
// Clearing also clicks the field, so each test can type at once.
beforeEach(() => composer.clear());

async function mentionSkill(): Promise<void> {
  // `revi` is the beginning of the slug, while the menu shows the skill's label. The choice leaves
  // a chip and a space after it.
  await composer.type('@revi');
  await menu().getByText('コードレビュー').click();
}

test('Japanese text is visible while it is composed, and is sent only by the Enter after its confirmation', async () => {
  await placeholder().waitFor();
  const sendButton = composer.page.getByRole('button', { name: '送信' }).last();
  expect(await sendButton.isEnabled()).toBe(false);
  await composer.compose('きょう');
  await placeholder().waitFor({ state: 'detached' });
  await expect.poll(() => sendButton.isEnabled()).toBe(true);
  await composer.compose('');
  await placeholder().waitFor();

  await composer.compose('きょうは');
  // Shift+Tab and Escape belong to the input method here, so the page must ignore them. The mode
  // is still `ask` at the end.
  await composer.pressComposing('Tab', { withShift: true });
  await composer.pressComposing('Escape');
  await composer.compose('今日は');
  // The Enter inside `confirm` must not send anything. If it did, 今日は would arrive as a message of
  // its own, and the count below would be two instead of one.
  await composer.confirm('今日は');
  await composer.compose('はれ');
  await composer.expectShown('今日ははれ');
  await composer.confirm('晴れ');
  await composer.press('Enter');
  await composer.expectShown('');
  await composer.expectAsked('今日は晴れ');
  expect(composer.asked('今日は')).toHaveLength(1);
  expect(await storedSession(composer.page, 'cart')).toMatchObject({ permissionMode: 'ask' });
  await composer.untilIdle();
});

test.each(['＠', '＃', '／'])('%s opens its menu, also while it is composed', async (sign) => {
  await composer.compose(sign);
  await menu().waitFor();
  await composer.compose('');
  await menu().waitFor({ state: 'detached' });
  await composer.type(sign);
  await menu().waitFor();
});

test('a menu is filtered by the composed text, and the Enter that confirms a word selects nothing', async () => {
  const rows = () => menu().getByRole('option').allTextContents();
  // こーど in hiragana does not match the label, コード in katakana does.
  await composer.compose('＠こーど');
  await expect.poll(rows).toEqual([]);
  await composer.compose('＠コード');
  await expect.poll(rows).toEqual([expect.stringContaining('コードレビュー')]);
  await composer.confirm('＠コード');
  await composer.expectShown('＠コード');
  await composer.press('Enter');
  await composer.expectShown('<コードレビュー> ');

  // A click selects a row even before the word is confirmed, and the chip replaces the composed
  // text.
  await composer.compose('＠コード');
  await menu().getByText('コードレビュー').click();
  await composer.expectShown('<コードレビュー> <コードレビュー> ');
});

test('Shift+Enter adds a line break, even while a menu is open', async () => {
  await composer.type('#done');
  await menu().waitFor();
  // Enter alone would select a row of the open menu. With Shift it must leave the typed word as it
  // is.
  await composer.press('Shift+Enter');
  await composer.type('@revi');
  await menu().waitFor();
  await composer.press('Shift+Enter');
  await composer.expectShown('#done\n@revi\n');
});

test('Shift+Enter before a chip adds one line break, and Backspace removes it', async () => {
  await mentionSkill();
  await composer.press('Home');
  await composer.type('See');
  await composer.press('Shift+Enter');
  await composer.expectShown('See\n<コードレビュー> ');
  await composer.press('Backspace');
  await composer.expectShown('See<コードレビュー> ');
  // Removes the line break from its other side: the caret goes back before it, and Delete takes it
  // away with one key.
  await composer.press('Shift+Enter', 'ArrowLeft', 'Delete');
  await composer.expectShown('See<コードレビュー> ');
});

test('text can be typed on both sides of a chip, the caret moves across it, and one key deletes it', async () => {
  await mentionSkill();
  // Deletes the space that follows a new chip, so the next text touches the chip directly.
  await composer.press('Backspace');
  await composer.compose('を');
  await composer.confirm('を');
  await composer.expectShown('<コードレビュー>を');
  // The first key passes を, the second passes the whole chip, so まず is written before it.
  await composer.press('ArrowLeft', 'ArrowLeft');
  await composer.compose('まず');
  await composer.confirm('まず');
  await composer.expectShown('まず<コードレビュー>を');
  await composer.press('ArrowRight', 'Backspace');
  await composer.expectShown('まずを');
  await composer.press('Control+z');
  await composer.expectShown('まず<コードレビュー>を');
  await composer.field.getByText('コードレビュー').click();
  await composer.type('!');
  await composer.expectShown('まず<コードレビュー>!を');
  // The three steps to the left select を, the exclamation mark and the chip, which counts as one
  // character.
  await composer.press('End', 'Shift+ArrowLeft', 'Shift+ArrowLeft', 'Shift+ArrowLeft', 'Backspace');
  await composer.expectShown('まず');
});

test('the model receives the text that the field showed, even if a turn is running', async () => {
  await composer.type('!hang');
  await composer.press('Enter');
  await composer.expectAsked('!hang');
  await mentionSkill();
  // Cuts the chip out, so that it can be pasted after the text further below.
  await composer.press('Control+a', 'Control+x');
  await placeholder().waitFor();
  await composer.compose('みて');
  await composer.confirm('見て');
  await composer.press('Shift+Enter', 'Shift+Enter');
  await composer.expectShown('見て\n\n');
  // The pasted text must stay literal: tags are not interpreted, and `--` is not replaced as it is
  // when typed. Only the Windows line breaks become plain ones.
  await composer.give('paste', 'if (a != b) {\r\n\t<b>x</b> -- \r\n');
  await composer.press('Control+v');
  await composer.expectShown('見て\n\nif (a != b) {\n\t<b>x</b> -- \n<コードレビュー> ');
  await composer.press('Enter');
  await composer.expectAsked('見て\n\nif (a != b) {\n\t<b>x</b> -- \n');
  // The field shows the label of the chip, but the message to the model must contain the slug.
  expect(composer.asked('見て')[0]).toContain('review');
  await composer.untilIdle();
});

test('undo reverts an automatic replacement, a paste and a deletion, and deleting triggers no replacement', async () => {
  await composer.type('git checkout -- ');
  await composer.expectShown('Git checkout – ');
  // Undo takes back only the dash. The capital letter, an earlier replacement, stays.
  await composer.press('Control+z');
  // After the Backspace the text again ends with `-- `, the same characters that caused the
  // replacement. A deletion must not cause it again.
  await composer.type('a');
  await composer.press('Backspace');
  await composer.expectShown('Git checkout -- ');
  await composer.give('paste', 'main');
  await composer.press('Control+a', 'Delete');
  await placeholder().waitFor();
  // The deletion and the paste are separate steps: the first undo brings back the whole text, the
  // second removes `main`, and the redo restores it.
  await composer.press('Control+z');
  await composer.expectShown('Git checkout -- main');
  await composer.press('Control+z');
  await composer.expectShown('Git checkout -- ');
  await composer.press('Control+Shift+z');
  await composer.expectShown('Git checkout -- main');
});

test('"@" finds a file that the first search result was too short for', async () => {
  mkdirSync(join(sample.project, 'a/b'), { recursive: true });
  for (let index = 0; index < 60; index++) writeFileSync(join(sample.project, `z${index}`), '');
  writeFileSync(join(sample.project, 'a/b/zebra.ts'), '');
  await composer.type('See @z');
  // Waits for the first result, so that the next letters extend a search that is already answered.
  // `exact` is needed because `z1` is also part of `z10`.
  await menu().getByText('z1', { exact: true }).waitFor();
  await composer.type('eb');
  await menu().getByText('zebra.ts').waitFor();
  await composer.press('Enter');
  await composer.expectShown('See <zebra.ts> ');
});

test('Enter during a file search selects the file that is found, or sends the message if there is none', async () => {
  await composer.type('See @zebr');
  // Pressed without waiting for the menu, so the key can arrive before the search result.
  await composer.press('Enter');
  await composer.expectShown('See <zebra.ts> ');
  await composer.clear();
  await composer.type('Ping @bob');
  await composer.press('Enter');
  await composer.expectAsked('Ping @bob');
  await composer.untilIdle();
});

test('text that is typed right after Enter in a file search stays after the file, or in the next message', async () => {
  // The search cannot be answered while the main process is suspended, so `now` is certainly typed
  // between the Enter and the result.
  await composer.whileMainProcessWaits(async () => {
    await composer.type('See @zebr');
    await composer.press('Enter');
    await composer.type('now');
  });
  await composer.expectShown('See <zebra.ts> now');
  await composer.clear();
  await composer.whileMainProcessWaits(async () => {
    await composer.type('Ping @alice');
    await composer.press('Enter');
    await composer.type('and ');
    await composer.compose('つぎ');
  });
  await composer.confirm('次');
  await composer.expectShown('and 次');
  await composer.expectAsked('Ping @alice');
  expect(composer.asked('Ping @alice')[0]).not.toContain('and');
  await composer.untilIdle();
});

test('"@" finds a file whose name contains a space, and text after a name without a match is sent', async () => {
  writeFileSync(join(sample.project, '会議 メモ.md'), '');
  await composer.type('See ＠会議 メ');
  await menu().getByText('会議 メモ.md').waitFor();
  await composer.press('Enter');
  await composer.expectShown('See <会議 メモ.md> ');
  // No file name matches `会議 now`, so the menu must not hold back the Enter, and the text is sent
  // as it is.
  await composer.type('for @会議 now');
  await composer.press('Enter');
  await composer.expectAsked('for @会議 now');
  await composer.untilIdle();
});

test('"/" and "#" change the session and keep the text, and a source is enabled only while it is mentioned', async () => {
  const { page } = composer;
  await composer.type('Fix #123');
  expect(await menu().count()).toBe(0);
  await composer.type(' /ex');
  await composer.press('Enter');

  await composer.type(' #don');
  // Tab selects a row as Enter does. Both commands disappear from the text together with the space
  // before them.
  await composer.press('Tab');
  await composer.expectShown('Fix #123');
  const session = () => storedSession(page, 'cart');
  await expect.poll(session).toMatchObject({ permissionMode: 'safe', sessionStatus: 'done' });

  await composer.type(' @weath');
  await composer.press('Enter');
  await expect.poll(session).toMatchObject({ enabledSourceSlugs: ['weather'] });
  // The first Backspace deletes the space after the chip, the second the chip itself, which
  // disables the source again.
  await composer.press('Backspace', 'Backspace');
  await expect.poll(session).toMatchObject({ enabledSourceSlugs: [] });
});
