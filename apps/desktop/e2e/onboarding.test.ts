import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type FakeProvider, startFakeProvider } from '@zorva-agent/fake-provider';
import { bytesOf, filesIn } from '@zorva-agent/shared/utils/test-folders';
import type { Page } from 'playwright-core';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { configDir, emptyHome, RunningApplication } from './running-application.ts';
import { fakeBrowser, startSignInProvider } from './sign-in-provider.ts';
import { go, send, started } from './window-driver.ts';

// Tests the first start, from an empty home folder to the first answer.

let application: RunningApplication;
let page: Page;
afterEach(() => application.stop());

const button = (name: string) => page.getByRole('button', { name, exact: true });
const heading = (name: string) => page.getByRole('heading', { name }).waitFor();
const alertText = () => page.getByRole('alert').innerText();
const keyField = () => page.getByLabel('API Key', { exact: true });
const connections = () => page.evaluate(() => window.appBridge.listLlmConnectionsWithStatus());

async function start(home = emptyHome(), env: NodeJS.ProcessEnv = {}): Promise<void> {
  application = await RunningApplication.start(home, { env });
  page = await application.onlyPage();
}

async function provide(apiKey?: string): Promise<FakeProvider> {
  const provider = await startFakeProvider({ apiKey });
  onTestFinished(() => provider.close());
  return provider;
}

async function chooseMethod(tab: string, card: string): Promise<void> {
  await page.getByRole('tab', { name: tab }).click();
  await page.getByRole('button', { name: card }).click();
  await button('次へ').click();
}

async function openKeyForm(preset: string, beginning = 'はじめる'): Promise<void> {
  await button(beginning).click();
  await chooseMethod('Claude', 'Anthropic API Key');
  await page.getByRole('button', { name: 'Endpoint' }).click();
  await page.getByRole('menuitem', { name: preset }).click();
}

async function tryAddress(address: string): Promise<void> {
  await page.getByLabel('Base URL').fill(address);
  await button('次へ').click();
}

async function finishAndChat(): Promise<void> {
  await heading('準備完了！');
  await button('はじめる').click();
  await go(await started(page), 'action/new-session');
  await send(page, '!say hi');
  await page.locator('main p', { hasText: /^hi$/ }).waitFor();
}

/** Returns the application's files that contain the text. Skips the browser's profile. */
function filesWith(secret: string): string[] {
  const browserProfile = join(configDir(application.home), 'shell');
  return filesIn(application.home, (folder) => folder === browserProfile).filter(
    (file) => /\.(jsonl?|log|enc)$/.test(file) && bytesOf(file).includes(secret),
  );
}

test('a local server needs no key, each kind of failure has its own message, and the next start shows no wizard', async () => {
  const [provider, stopped] = [await provide(), await startFakeProvider()];
  await stopped.close();
  const home = emptyHome();
  const browser = fakeBrowser(home);
  await start(home, { ...browser.env, CLAUDE_OAUTH_CLIENT_ID: '' });

  await button('はじめる').click();
  await chooseMethod('Claude', 'Claude Pro/Max');
  await button('APIキーで接続').click();
  await heading('API設定');
  expect(browser.opened()).toEqual([]);
  await button('戻る').click();
  await button('戻る').click();

  await openKeyForm('Ollama');
  await tryAddress(stopped.url);
  await expect.poll(alertText).toContain('Cannot connect');
  provider.use({ when: 'hi', reply: { status: 404 }, times: 1 });
  await tryAddress(provider.url);
  await expect.poll(alertText).toContain('Endpoint not found');
  provider.use({ when: 'hi', reply: { hang: true }, times: 1 });
  await tryAddress(provider.url);
  await provider.waitFor(({ step }) => step && 'hang' in step);
  await button('戻る').click();
  await button('破棄').click();
  await button('戻る').click();

  await openKeyForm('Custom');
  await tryAddress(provider.url);
  await finishAndChat();
  expect(await connections()).toMatchObject([{ slug: 'anthropic-api', isAuthenticated: true, isDefault: true }]);

  await application.quit();
  await start(home);
  await started(page);
});

test('a wrong key is reported, and a new connection does not replace one that has lost its key', async () => {
  const key = 'the-right-key-0123456789';
  const provider = await provide(key);
  await start();
  await button('はじめる').waitFor();
  await page.evaluate(() => window.appBridge.setupLlmConnection({ slug: 'anthropic-api' }));
  await page.reload();
  await button('Anthropic (API Key) を再認証').waitFor();
  const otherWindow = await application.newPage(() => page.evaluate(() => window.appBridge.menuNewWindow()));

  await openKeyForm('Custom', '+ 接続を追加');
  await keyField().fill('a-wrong-key');
  await tryAddress(provider.url);
  expect(await alertText()).toBe('Invalid API key');
  expect(await keyField().inputValue()).toBe('a-wrong-key');
  await keyField().fill(` ${key} `);
  await keyField().press('Enter');
  await finishAndChat();
  await started(otherWindow);

  const stored = await connections();
  expect(stored).toMatchObject([
    { slug: 'anthropic-api', providerType: 'anthropic', isDefault: false },
    { slug: 'anthropic-api-2', baseUrl: provider.url, isDefault: true },
  ]);
  expect(JSON.stringify(stored)).not.toContain(key);

  // One working connection is enough to show the sessions. The window still reports that the default connection has no
  // credential.
  await page.evaluate(() => window.appBridge.setDefaultLlmConnection('anthropic-api'));
  await page.reload();
  await page.getByText('既定接続の認証情報が見つかりません。').waitFor();
  await button('設定を開く').click();
  await button('再認証').waitFor();
  await page.evaluate(() => window.appBridge.setDefaultLlmConnection('anthropic-api-2'));
  await button('再認証').waitFor({ state: 'detached' });
  await application.quit();
  expect(filesWith(provider.url)).not.toEqual([]);
  expect(filesWith(key)).toEqual([]);
});

test('a reset needs the answer to a sum, and leads back to the first step', async () => {
  await start();
  await button('はじめる').waitFor();
  await page.evaluate(() => window.appBridge.setupLlmConnection({ slug: 'anthropic-api' }));
  await page.reload();
  const reset = button('アプリをリセットして最初からやり直す...');
  await reset.click();
  await button('キャンセル').click();
  await reset.and(page.locator(':focus')).press('Enter');
  const sum = page.getByLabel('確認のため');
  const numbers = (await page.getByText('確認のため').innerText()).match(/\d+/g) ?? [];
  const answer = numbers.map(Number).reduce((total, number) => total + number);
  await sum.fill(String(answer + 1));
  expect(await button('リセット実行').isDisabled()).toBe(true);
  await sum.fill(String(answer));
  await button('リセット実行').click();
  await button('はじめる').waitFor();
  expect(await connections()).toEqual([]);
});

test('each of the three sign-ins can be cancelled, and completed', async () => {
  const provider = await startSignInProvider();
  onTestFinished(provider.close);
  const home = emptyHome();
  const browser = fakeBrowser(home);
  const { url } = await provide(); // Provides the list of models for Copilot.
  await start(home, { ...provider.env, ...browser.env, COPILOT_API_URL: url, COPILOT_DEBUG_GITHUB_API_URL: url });

  /** Starts a sign-in. Returns the address that the browser opens. */
  async function signIn(name: string): Promise<URL> {
    const before = browser.opened().length;
    await button(`${name}でサインイン`).click();
    await expect.poll(browser.opened).toHaveLength(before + 1);
    return new URL(browser.opened()[before] ?? '');
  }

  /** Checks that the connection was saved, and removes it again, so that the wizard starts from the beginning. */
  async function expectSaved(slug: string): Promise<void> {
    await heading('準備完了！');
    expect(await connections()).toMatchObject([{ slug, authType: 'oauth', isAuthenticated: true, isDefault: true }]);
    expect(filesWith('secret-')).toEqual([]);
    await page.evaluate((slug) => window.appBridge.deleteLlmConnection(slug), slug);
    await page.reload();
    await button('はじめる').click();
  }

  await button('はじめる').click();
  await chooseMethod('Claude', 'Claude Pro/Max');
  await signIn('Claude');
  await button('キャンセル').click();
  await expect.poll(() => page.evaluate(() => window.appBridge.hasClaudeOAuthState())).toBe(false);
  await signIn('Claude');
  await page.getByLabel('Authorization Code').fill('bad');
  await button('次へ').click();
  expect(await alertText()).toContain('Token exchange failed');
  await page.getByLabel('Authorization Code').fill(' good#state ');
  await button('次へ').click();
  await expectSaved('claude-max');

  const comeBack = ({ searchParams }: URL) =>
    fetch(`${searchParams.get('redirect_uri')}?code=good&state=${searchParams.get('state')}`);
  await chooseMethod('Codex', 'ChatGPT Plus/Pro');
  const abandoned = await signIn('ChatGPT');
  await button('戻る').click();
  const callbackServer = new URL(abandoned.searchParams.get('redirect_uri') ?? '').origin;
  await expect
    .poll(() =>
      fetch(callbackServer).then(
        () => 'open',
        () => 'closed',
      ),
    )
    .toBe('closed');
  await button('次へ').click();
  await comeBack(await signIn('ChatGPT'));
  await heading('準備完了！');

  await page.evaluate(() => window.appBridge.chatGptLogout('codex'));
  await page.reload();
  const before = browser.opened().length;
  await page.getByRole('button', { name: 'を再認証' }).click();
  await expect.poll(browser.opened).toHaveLength(before + 1);
  await comeBack(new URL(browser.opened()[before] ?? ''));
  await expectSaved('codex');

  await chooseMethod('GitHub Copilot', 'Copilot · GitHub');
  await signIn('GitHub');
  await button('WXYZ-2468').waitFor();
  await button('戻る').click();
  const log = () => readFileSync(join(configDir(home), 'logs', 'main.log'), 'utf8');
  await expect.poll(log).toContain('GitHub OAuth failed: OAuth flow cancelled');
  await button('次へ').click();
  await signIn('GitHub');
  provider.isDeviceApproved = true;
  await expectSaved('copilot');
});
