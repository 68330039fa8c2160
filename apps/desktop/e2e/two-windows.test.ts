/*
 * Opens two windows of one application on the same session or agent and changes a text from
 * several sides: by typing in either window, by writing the file or by calling the application
 * directly. It then checks that the stored text contains both changes and that the windows agree.
 * The tests share both windows and run in order, and each first goes to the page that it needs.
 * Changes reach the other window with a delay, so the expectations poll.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningSample, startSample } from './sample-home.ts';
import { composer, go, started, untilShown } from './window-driver.ts';

// Tests two windows that edit the same text. The later save must not restore text that the other window has replaced.

let sample: RunningSample;
let first: Page;
let second: Page;

beforeAll(async () => {
  sample = await startSample();
  first = await started(await sample.application.onlyPage());
  second = await started(await sample.application.newPage(() => first.keyboard.press('Control+Shift+N')));
});
// If the start fails, `sample` is undefined, and the question mark keeps a second error from
// covering the first.
afterAll(() => sample?.stop());

/**
 * A closing sidebar is inert but may still contain a field with this label, and two matches would
 * make the locator fail.
 */
const notes = (page: Page) => page.locator('[data-region]:not([inert])').getByLabel('メモ', { exact: true });
const prompt = (page: Page) => page.getByRole('textbox', { name: 'システムプロンプト' });
const agentName = (page: Page) => page.getByRole('textbox', { name: '名前', exact: true });

test('notes follow their file, and a save keeps what others have written since', async () => {
  for (const page of [first, second]) {
    await go(page, 'allSessions/session/cart');
    await untilShown(page, 'cart');
    // The button is clicked only if the field is hidden, since the sidebar may already be open.
    if (!(await notes(page).isVisible())) await page.getByRole('button', { name: 'サイドバーを開く' }).last().click();
    await expect.poll(() => notes(page).isEnabled()).toBe(true);
  }
  const file = join(sample.workspace.rootPath, 'sessions/cart/notes.md');
  await notes(first).fill('A long memo\nof two lines');
  await expect.poll(() => notes(second).inputValue()).toBe('A long memo\nof two lines');
  // Types at the end instead of using `fill`, which would replace the whole text and hide whether
  // the first window's words had arrived.
  await notes(second).press('Control+End');
  await notes(second).pressSequentially('!');
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('A long memo\nof two lines!');

  // The agent changes the file while both fields have the focus.
  writeFileSync(file, 'From the agent\nA long memo\nof two lines!');
  // The agent added a line at the top and the user a character at the end. The file must end up
  // with both.
  await notes(second).pressSequentially('?');
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('From the agent\nA long memo\nof two lines!?');
  for (const page of [first, second]) {
    // Compares after the focus is gone, so the result does not depend on when a focused field
    // takes over new text.
    await notes(page).blur();
    await expect.poll(() => notes(page).inputValue()).toBe('From the agent\nA long memo\nof two lines!?');
  }
});

test('both windows show the same draft, and sending it removes it from both', async () => {
  for (const page of [first, second]) {
    await go(page, 'allSessions/session/cart');
    await untilShown(page, 'cart');
  }
  // Reads both windows in the same attempt, so they have to agree with each other and not just
  // reach the text at different times.
  const expectBoth = (text: string) =>
    expect.poll(() => Promise.all([first, second].map((page) => composer(page).textContent()))).toEqual([text, text]);
  await composer(first).fill('A long message');
  await expectBoth('A long message');

  // The first window changes the text while a word is being composed in the second one.
  await composer(second).press('End');
  const devTools = await second.context().newCDPSession(second);
  // Leaves two characters uncommitted, with the caret behind them. Ordinary key presses cannot
  // produce this state.
  await devTools.send('Input.imeSetComposition', { text: 'つぎ', selectionStart: 2, selectionEnd: 2 });
  await composer(first).press('Home');
  await composer(first).pressSequentially('Not ');
  // The second window must hold back "Not " for now, because replacing its text would break off
  // the composition.
  await expect.poll(() => composer(second).textContent()).toBe('A long messageつぎ');
  // Commits the word in place of the composed characters. Now the two changes can be merged: "Not
  // " at the start and the word at the end.
  await devTools.send('Input.insertText', { text: '次' });
  await expectBoth('Not A long message次');

  // An attachment can be removed in the other window, also after a reload.
  await composer(first).evaluate((field) => {
    // The event is built inside the page, because a `DataTransfer` cannot be passed in from the
    // test.
    const clipboardData = new DataTransfer();
    for (const name of ['a.txt', 'b.txt']) clipboardData.items.add(new File([name], name, { type: 'text/plain' }));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  const attached = (page: Page) => page.getByRole('button', { name: /\.txt を外す/ });
  const expectAttached = (count: number) =>
    expect.poll(() => Promise.all([first, second].map((page) => attached(page).count()))).toEqual([count, count]);
  await expectAttached(2);
  // After the reload, the window can no longer rely on what it was told earlier and has to load
  // the attachments.
  await second.reload();
  await started(second);
  await expectAttached(2);
  await attached(second).first().click({ force: true });
  await expectAttached(1);

  await composer(second).press('Enter');
  await expectBoth('');
  await expectAttached(0);
  // Both an empty draft and a missing one are accepted.
  await expect.poll(() => first.evaluate(() => window.appBridge.getDraft('cart'))).toBeFalsy();
});

test("an agent's instructions are saved when leaving the page, and merged with changes of another window", async () => {
  await first.evaluate(() => window.appBridge.createAgent({ slug: 'bot', name: 'Bot' }));
  const stored = () => first.evaluate(() => window.appBridge.getAgent('bot'));
  for (const page of [first, second]) {
    await go(page, 'agents/agent/bot');
    await prompt(page).waitFor();
  }
  await prompt(first).fill('Answer politely');
  // Nothing is submitted. Leaving the page is what saves the text.
  await go(first, 'agents');
  await expect.poll(stored).toMatchObject({ systemPrompt: 'Answer politely' });
  await expect.poll(() => prompt(second).inputValue()).toBe('Answer politely');

  await prompt(second).fill('Answer politely\nBe brief');
  // Both texts start from "Answer politely". The second window has added a line below and this
  // call adds one above, so the merged text has three lines.
  await first.evaluate(() => window.appBridge.updateAgent('bot', { systemPrompt: 'In Japanese\nAnswer politely' }));
  await agentName(second).fill('Robot');
  await go(second, 'agents');
  const systemPrompt = 'In Japanese\nAnswer politely\nBe brief';
  await expect.poll(stored).toMatchObject({ name: 'Robot', systemPrompt });

  const daily = { id: 'daily', label: 'Daily', cron: '0 9 * * *', prompt: 'Sum up', enabled: true };
  await first.evaluate((schedule) => window.appBridge.updateAgent('bot', { schedules: [schedule] }), daily);
  await go(second, 'agents/agent/bot');
  await second.getByLabel('実行するプロンプト').fill('Sum up briefly');
  // The third argument is the state before the change. It shows that only the label is new, so the
  // prompt that the second window is editing can be kept.
  await first.evaluate(
    ([before, after]) => window.appBridge.updateAgent('bot', { schedules: [after] }, { schedules: [before] }),
    [daily, { ...daily, label: 'Every day' }] as const,
  );
  await go(second, 'agents');
  await expect.poll(stored).toMatchObject({ schedules: [{ label: 'Every day', prompt: 'Sum up briefly' }] });
});

test('a window for one session can be typed into at once', async () => {
  const open = () => first.evaluate(() => window.appBridge.openSessionInNewWindow('sample', 'cart'));
  const own = await started(await sample.application.newPage(open));
  await untilShown(own, 'cart');
  // Compares inside the page, where both elements exist. The test has not clicked anything, so the
  // window must set the focus itself.
  await expect.poll(() => composer(own).evaluate((field) => field === document.activeElement)).toBe(true);
});
