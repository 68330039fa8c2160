import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { StoredMessage } from '@zorva-agent/core';
import { loadSession } from '@zorva-agent/shared/sessions';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openSession, storedMessages } from './conversation-helpers.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { composer, openWorkspace, send } from './window-driver.ts';

// Tests the elements in and around a conversation: sign-in cards, the badges above the message field, and the session's
// panel.

let sample: RunningSample;
let page: Page;

const request = (name: string, fields: Partial<StoredMessage>): Omit<StoredMessage, 'id'> => ({
  type: 'auth-request',
  content: '',
  authStatus: 'pending',
  authRequestId: name,
  authSourceName: name,
  authSourceSlug: 'gone',
  ...fields,
});

beforeAll(async () => {
  sample = await startSample({
    withSessions: false,
    async prepare({ addSession, write }) {
      const api = { baseUrl: 'http://127.0.0.1:9/', authType: 'bearer' };
      const shop = { id: 'shop', slug: 'shop', name: 'Shop', provider: 'shop', enabled: true, type: 'api', api };
      write('sources/shop/config.json', shop);
      await addSession({ id: 'asks', name: 'Asks', permissionMode: 'allow-all' });
      await addSession({ id: 'filed', name: 'Filed', labels: ['lost', 'code', 'priority::3'] });
      write('sessions/filed/data/report.md', '# 報告\n\n[数字](./numbers.json)');
      write('sessions/filed/data/numbers.json', { total: 4711 });
      await addSession({
        id: 'old',
        name: 'Old',
        messages: storedMessages(
          request('Mail', { authRequestType: 'oauth-google' }),
          request('Stock', { authRequestType: 'credential', authCredentialMode: 'header' }),
        ),
      });
    },
  });
  page = await sample.application.onlyPage();
  await page.setViewportSize({ width: 1500, height: 800 });
});
afterAll(() => sample.stop());

const stored = (id: string) => loadSession(sample.workspace.rootPath, id);
const hasFocus = (selector: string) => page.evaluate((selector) => document.activeElement?.matches(selector), selector);

test('a sign-in card does not take the focus from a user who is typing, and saves the entered credential', async () => {
  const tool = { name: 'mcp__session__source_credential_prompt', input: { sourceSlug: 'shop', mode: 'bearer' } };
  let isTyped = false;
  const wait = { tool: { name: 'Bash', input: { command: 'sleep 0.1' } } };
  sample.provider.use({ when: (turn) => turn.userText.endsWith('Connect'), reply: () => (isTyped ? { tool } : wait) });
  await openSession(page, 'asks');
  await send(page, 'Connect');
  await page.keyboard.type('Half a');
  isTyped = true;
  const field = page.getByLabel('Bearer Token');
  await field.waitFor();
  await page.keyboard.type(' sentence');
  expect(await composer(page).textContent()).toBe('Half a sentence');
  await composer(page).clear();

  await page.getByText('接続先: http://127.0.0.1:9').waitFor();
  await field.fill(' secret-token ');
  await field.press('Enter');
  await page.getByText('Shop Connected').waitFor();
  await sample.provider.waitFor(({ turn }) => turn?.userText.includes('Authentication completed for shop'));
  await page.getByText('Shop の認証結果をエージェントに伝えました。').waitFor();
  await expect.poll(() => hasFocus('[contenteditable]')).toBe(true);
  expect(await page.getByText('Authentication completed').count()).toBe(0);
  expect(await page.locator('body').textContent()).not.toContain('secret-token');

  // If the message field is empty, a new card takes the focus. Escape then cancels the card.
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  await send(page, 'Connect');
  await field.waitFor();
  await expect.poll(() => hasFocus('input[type=password]')).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByText('Shop Cancelled').waitFor();
});

test('cards from before a restart do not take the focus, and can be cancelled or fail', async () => {
  await openSession(page, 'old');
  const field = page.getByLabel('API Key');
  await field.waitFor();
  expect(await hasFocus('input')).toBe(false);

  await page.locator('[data-turn]', { hasText: 'Mail Google Sign-In' }).getByRole('button', { name: 'Cancel' }).click();
  await page.getByText('Mail Cancelled').waitFor();
  await field.fill('key');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.locator('[data-turn]', { hasText: 'Stock Failed' }).getByText('Source gone not found').waitFor();
});

test('the badges change the mode and the labels, and return the focus to the message field', async () => {
  await openSession(page, 'filed');
  const chat = page.locator('[data-focus-zone=chat]');
  await chat.locator('[data-tutorial=permission-mode-dropdown]').click();
  await page.getByPlaceholder('Search commands...').fill('allow');
  await page.keyboard.press('Enter');
  await expect.poll(() => stored('filed')?.permissionMode).toBe('allow-all');
  await expect.poll(() => hasFocus('[contenteditable]')).toBe(true);

  await chat.getByRole('button', { name: /^Code/ }).click();
  await page.getByRole('button', { name: 'Remove' }).click();
  await expect.poll(() => stored('filed')?.labels).toEqual(['lost', 'priority::3']);
});

test('name and notes survive closing the panel at once, and a failed save says so', async () => {
  await openSession(page, 'filed');
  const notesFile = join(sample.workspace.rootPath, 'sessions', 'filed', 'notes.md');
  const togglePanel = () =>
    page
      .getByRole('button', { name: /サイドバーを(開く|閉じる)/ })
      .last()
      .click();
  await togglePanel();

  // The saved name has no space at its end, but the field must keep the space that was typed.
  const name = page.getByLabel('名前', { exact: true });
  await name.fill('Two ');
  await page.getByRole('heading', { name: 'Two' }).waitFor();
  await name.pressSequentially('words');
  await page.getByLabel('メモ', { exact: true }).fill('忘れないこと');
  await togglePanel();
  await expect.poll(() => stored('filed')?.name).toBe('Two words');
  await expect.poll(() => existsSync(notesFile) && readFileSync(notesFile, 'utf8')).toBe('忘れないこと');

  await name.waitFor({ state: 'detached' });
  await togglePanel();
  const notes = page.getByLabel('メモ', { exact: true });
  await expect.poll(() => notes.inputValue()).toBe('忘れないこと');
  rmSync(notesFile);
  mkdirSync(notesFile);
  await notes.fill('More');
  await page.getByText('メモを保存できませんでした').waitFor();

  // The save is repeated while the window shows another workspace, and succeeds when the file can be written again.
  await openWorkspace(page, sample.otherWorkspace.name);
  rmSync(notesFile, { recursive: true });
  await page.evaluate(() => window.dispatchEvent(new Event('blur')));
  await expect.poll(() => existsSync(notesFile) && readFileSync(notesFile, 'utf8')).toBe('More');
  await openWorkspace(page, sample.workspace.name);
  await openSession(page, 'filed');
  await togglePanel();
});

test('the tree shows new files, and a document links to its neighbours', async () => {
  const tree = page.getByRole('region', { name: 'ファイル' });
  await tree.getByRole('button', { name: 'data' }).click();
  sample.write('sessions/filed/data/later.txt', 'later');
  await tree.getByRole('button', { name: 'later.txt' }).waitFor();
  await tree.getByRole('button', { name: 'report.md' }).click();
  await page.getByRole('dialog').getByText('数字').click();
  await page.getByRole('dialog').getByText('4711').waitFor();
});
