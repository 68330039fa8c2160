/*
 * Operates the connections section of the AI settings page in a running application, with two fake
 * providers: the sample's own one, and `other`, which is started with a key. The tests share one
 * window and one config.json, so they depend on their written order: the first renames the
 * sample's connection to 一号, the second adds 二号, and later tests find rows by these names. Changes
 * are made in the page and then looked up in the files, and chats prove which provider and model a
 * request really reaches.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type FakeProvider, startFakeProvider } from '@zorva-agent/fake-provider';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { configDir } from './running-application.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { choose, flashes, openSettings, readJson, section, select } from './settings-driver.ts';
import { go, send, started } from './window-driver.ts';

// Tests a second connection from its creation to its deletion. Each test continues where the previous one ended.

const KEY = 'the-second-key-0123456789';

let sample: RunningSample;
let other: FakeProvider;
let page: Page;

const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * `prepare` must pass its own `home`, because it runs inside `startSample`, when `sample` is not
 * yet assigned. Other callers leave it out, and the default is evaluated at the time of the call.
 */
const configFile = (home = sample.home) => join(configDir(home), 'config.json');
const workspaceDefaults = () => readJson(join(sample.workspace.rootPath, 'config.json')).defaults;
/**
 * A row matches if its text contains the name anywhere, so no connection's name may be part of
 * another row's text.
 */
const rowOf = (name: string) => section(page, '接続').locator('[data-slot="settings-row"]', { hasText: name });

async function act(name: string, entry: string): Promise<void> {
  await button(`${name} の操作`).click();
  await page.getByRole('menuitem', { name: entry }).click();
}

/**
 * Returns only when the new name is in config.json, so a caller can read the file at once and not
 * get the old name.
 */
async function rename(name: string, to: string): Promise<void> {
  await act(name, '名前を変更');
  await page.getByRole('textbox', { name: 'Rename Connection' }).fill(to);
  await button('Save').click();
  await expect.poll(() => readJson(configFile()).llmConnections).toContainEqual(expect.objectContaining({ name: to }));
}

/**
 * Adding a connection and signing in again both end with these steps. It does not wait for the
 * result, so the caller's next action has to.
 */
async function finishWizard(): Promise<void> {
  await page.getByLabel('API Key', { exact: true }).fill(KEY);
  await button('次へ').click();
  await button('はじめる').click();
}

/** Sends a message in a new chat, and returns the request that the provider receives. */
async function requestOfNewChat(provider: FakeProvider, word: string) {
  await go(page, 'action/new-session');
  await send(page, `!say ${word}`);
  // The expression covers the whole paragraph, so the sent text `!say alpha` does not match, but
  // the answer `alpha` does.
  await page.locator('main p', { hasText: new RegExp(`^${word}$`) }).waitFor();
  await openSettings(page, 'ai');
  // A provider may also receive requests that offer no tools. These are passed over, even if they
  // contain the word.
  return (await provider.waitFor(({ turn }) => turn?.userText.includes(word) && turn.tools.length > 0)).body;
}

beforeAll(async () => {
  other = await startFakeProvider({ apiKey: KEY });
  sample = await startSample({
    withSessions: false,
    prepare({ home }) {
      const config = readJson(configFile(home));
      // A field that the application does not know. The first test compares whole connections, so
      // it fails if a rename drops this field.
      config.llmConnections[0].mine = 1;
      writeFileSync(configFile(home), JSON.stringify(config));
    },
  });
  page = await started(await sample.application.onlyPage());
  await openSettings(page, 'ai');
});
afterAll(() => Promise.all([sample.stop(), other.close()]));

test('a connection without a key works, and a new name changes nothing else', async () => {
  const [before] = readJson(configFile()).llmConnections;
  await rename('Fake provider', '一号');
  // The comparison covers the whole list: an additional connection or another changed field would
  // fail here.
  expect(readJson(configFile()).llmConnections).toEqual([{ ...before, name: '一号' }]);
  expect(await rowOf('一号').innerText()).not.toContain('未認証');
  expect(await page.locator('main').getByRole('alert').count()).toBe(0);
  await flashes(page, 'Connection valid', () => act('一号', '接続を検証'));
});

test('an added connection becomes the default, and the next chat uses it with the chosen model', async () => {
  await button('+ 接続を追加').click();
  await page.getByRole('button', { name: 'Anthropic API Key' }).click();
  await button('次へ').click();
  await page.getByRole('button', { name: 'Endpoint' }).click();
  await page.getByRole('menuitem', { name: 'Custom' }).click();
  await page.getByLabel('Base URL').fill(other.url);
  // Two models in one field, separated by a comma. The page lists `small` as Small, and the file
  // stores `small`.
  await page.getByLabel(/Model/).fill('large, small');
  await finishWizard();
  await rename('Custom Anthropic-Compatible', '二号');

  await act('二号', '既定に設定');
  await rowOf('二号').getByText('既定', { exact: true }).waitFor();
  await choose(select(page, 'モデル'), 'Small');
  await choose(select(page, '思考レベル'), 'No Thinking');
  // `{}` accepts whatever the first connection holds, but an array must have the same length, so
  // this also proves that there are exactly two connections.
  await expect
    .poll(() => readJson(configFile()))
    .toMatchObject({
      defaultThinkingLevel: 'off',
      llmConnections: [{}, { defaultModel: 'small' }],
    });
  // The request is awaited at `other`, so a chat that still used the first connection would never
  // satisfy this.
  expect(await requestOfNewChat(other, 'alpha')).toMatchObject({ model: 'small' });
});

test('testing a connection reports an invalid key, and signing in again repairs the same connection', async () => {
  // Replaces the key of 二号 behind the page's back by one that `other` refuses. The next check
  // therefore fails to authenticate.
  await page.evaluate(() => window.appBridge.setupLlmConnection({ slug: 'anthropic-api', credential: 'expired' }));
  await flashes(page, 'Authentication failed', () => act('二号', '接続を検証'));
  await act('二号', '再認証');
  await finishWizard();
  await flashes(page, 'Connection valid', () => act('二号', '接続を検証'));
  // Still two entries, with the earlier name and model: signing in again has not created a third
  // connection.
  expect(readJson(configFile()).llmConnections).toMatchObject([{}, { name: '二号', defaultModel: 'small' }]);
});

test("a workspace's model is reset when its connection is changed or deleted", async () => {
  const card = page.getByRole('group', { name: 'サンプル' });
  await card.getByRole('button', { name: 'サンプル' }).click();
  await choose(select(card, 'Model'), 'Large');
  await choose(select(card, 'Thinking'), 'Max Thinking');
  await choose(select(card, 'Connection'), '一号');
  // The name is directly followed by the thinking level, with no model between them. So the change
  // of connection has dropped Large, but kept Max Thinking.
  await card.getByText('一号 · Max Thinking').waitFor();
  await choose(select(card, 'Model'), 'Haiku');
  await expect.poll(workspaceDefaults).toMatchObject({ model: 'claude-haiku-4-5' });
  expect(await requestOfNewChat(sample.provider, 'beta')).toMatchObject({ model: 'claude-haiku-4-5' });

  await act('一号', '削除');
  await rowOf('一号').waitFor({ state: 'detached' });
  await expect.poll(workspaceDefaults).not.toHaveProperty('model');
  // Read once, without polling: when the model is gone from the file, the deleted connection must
  // be gone too. The thinking level does not depend on a connection, and stays.
  expect(workspaceDefaults()).not.toHaveProperty('defaultLlmConnection');
  expect(workspaceDefaults()).toMatchObject({ thinkingLevel: 'max' });
});

test('a hand-written connection is shown at once, even if its creation time is missing', async () => {
  const config = readJson(configFile());
  config.llmConnections.push({ slug: 'by-hand', name: '手書き', providerType: 'anthropic', authType: 'api_key' });
  writeFileSync(configFile(), JSON.stringify(config));
  // There is no reload before this, so the page must notice the change of the file by itself.
  await rowOf('手書き').waitFor();

  // An entry without a name is invalid. The page is not told about such an entry, but lists it after a reload.
  config.llmConnections.push({ slug: 'nameless' });
  writeFileSync(configFile(), JSON.stringify(config));
  await page.reload();
  await rowOf('nameless').waitFor();
});

test('without any connection, the model button and the error after sending a message lead to the settings', async () => {
  await page.evaluate(async () => {
    // The list is fetched once, before the first deletion, and the connections are then deleted
    // one after another.
    for (const { slug } of await window.appBridge.listLlmConnections())
      await window.appBridge.deleteLlmConnection(slug);
  });
  await go(page, 'action/new-session');
  await page.getByRole('button', { name: '接続なし' }).click();
  await page.getByRole('menuitem', { name: '接続を追加...' }).click();
  await page.getByText('接続がありません。接続を追加して開始してください。').waitFor();

  await go(page, 'action/new-session');
  await send(page, 'Hello');
  await page.getByText('接続がありません', { exact: true }).waitFor();
  await button('「設定 → AI」を開く').click();
  // This button belongs to the connections section, so its appearance proves that the error's
  // button has led there.
  await button('+ 接続を追加').waitFor();
});
