/*
 * Drives the sign-in wizard of the desktop application while an agent runtime does the actual
 * sign-in against local servers. A test calls `start`, walks the wizard with `chooseMethod` and
 * `beginSignIn`, plays the browser's return with `comeBack`, and proves the new account with a
 * chat in `finishAndChat`. The helpers share the variables of the `describe` block, so their order
 * matters: the servers and the home folder exist before `start`, and `page` exists only after it.
 * Between these steps the tests check that no runtime process or private folder stays behind.
 */
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { canLendLoopback, hasOnlyLoopback, testWithLoopbackOnly } from './loopback-only.ts';
import { startProviderStandIn } from './provider-stand-in.ts';
import { configDir, emptyHome, RunningApplication } from './running-application.ts';
import { fakeBrowser } from './sign-in-provider.ts';
import { go, send, started } from './window-driver.ts';

// The real runtimes sign in to a simulated provider. A runtime that ignored the proxy would contact the real provider,
// so the tests run without internet access.

// This test runs the file again without internet access. It has no time limit, because each test in that run has its
// own.
test.runIf(canLendLoopback)('with only loopback', { timeout: 0 }, async () => {
  expect(await testWithLoopbackOnly(import.meta.filename)).toBe(0);
});

describe.runIf(hasOnlyLoopback)('without a sign-in client in the environment', () => {
  /** A credential of another account of the same person. A runtime must not receive it during the sign-in. */
  const OTHER_ACCOUNT = 'another-account';
  // Every name gets the same value in `start`, so one text search in `beginSignIn` covers them
  // all.
  const OTHER_ACCOUNTS = [
    ...['ANTHROPIC_API_KEY', 'ANTHROPIC_CUSTOM_HEADERS', 'OPENAI_API_KEY', 'OPENAI_ORGANIZATION'],
    ...['GH_TOKEN', 'GH_ENTERPRISE_TOKEN', 'GITHUB_TOKEN', 'COPILOT_GITHUB_TOKEN'],
  ];

  let standIn: Awaited<ReturnType<typeof startProviderStandIn>>;
  let model: Awaited<ReturnType<typeof startFakeProvider>>;
  let browser: ReturnType<typeof fakeBrowser>;
  let application: RunningApplication;
  let home: string;
  let page: Page;

  beforeEach(async () => {
    model = await startFakeProvider();
    standIn = await startProviderStandIn(model.url);
    home = emptyHome();
    // TMPDIR points to this folder, and `privateFolders` lists it, which would throw if it did not
    // exist.
    mkdirSync(join(home, 'tmp'));
    browser = fakeBrowser(home);
  });
  afterEach(async () => {
    await application.stop();
    standIn.close();
    await model.close();
  });

  async function start(env: NodeJS.ProcessEnv = {}): Promise<void> {
    const others = Object.fromEntries(OTHER_ACCOUNTS.map((name) => [name, OTHER_ACCOUNT]));
    const own = { TMPDIR: join(home, 'tmp'), ...standIn.env, ...browser.env };
    application = await RunningApplication.start(home, { env: { ...others, ...own, ...env } });
    page = await application.onlyPage();
    await button('はじめる').click();
  }

  // The helpers read `page` when they are called, so they keep working after a second `start` in
  // the same test has replaced it.
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const alertText = () => page.getByRole('alert').innerText();
  // Finds the processes of the agent runtimes. The command line of the Claude runtime contains "cli.js" at first, and
  // soon begins with "claude".
  const runtimes = () =>
    findProcessesWith(`HOME=${home}`).filter(({ commandLine }) =>
      /app-server|--stdio|cli\.js|^claude/.test(commandLine),
    );
  const privateFolders = () => readdirSync(join(home, 'tmp')).filter((name) => name.startsWith('tolvan-runtime-'));
  // Most callers poll this until it is empty, because a process may need a moment to end.
  const leftovers = () => [...runtimes(), ...privateFolders()];

  async function chooseMethod(tab: string, card: string): Promise<void> {
    await page.getByRole('tab', { name: tab }).click();
    await page.getByRole('button', { name: card }).click();
    await button('次へ').click();
  }

  /** Starts a sign-in. Returns the address that the browser opens. */
  async function beginSignIn(name: string): Promise<URL> {
    // The new address has this index. If one address was opened before, the poll waits for a
    // length of 2 and the result is `opened()[1]`. The button is clicked twice, yet the poll
    // accepts exactly one more address.
    const before = browser.opened().length;
    await button(`${name}でサインイン`).dblclick();
    await expect.poll(browser.opened).toHaveLength(before + 1);
    const environments = runtimes().map(({ pid }) => readFileSync(`/proc/${pid}/environ`, 'utf8'));
    // Without a running runtime, the next check would pass without having looked at anything.
    expect(environments).not.toEqual([]);
    expect(environments.join()).not.toContain(OTHER_ACCOUNT);
    return new URL(browser.opened()[before] ?? '');
  }

  /** Simulates the browser's return from the provider. */
  async function comeBack({ searchParams }: URL, answer = 'code=good'): Promise<void> {
    // The `state` goes back unchanged, because an OAuth client uses it to match the answer to its
    // own request.
    await fetch(`${searchParams.get('redirect_uri')}?${answer}&state=${searchParams.get('state')}`);
  }

  async function finishAndChat(): Promise<void> {
    await page.getByRole('heading', { name: '準備完了！' }).waitFor();
    // This comes before the chat, because a runtime that works for the chat would count as a
    // leftover too.
    await expect.poll(leftovers).toEqual([]);
    await button('はじめる').click();
    await go(await started(page), 'action/new-session');
    await send(page, '!say hi');
    // The pattern accepts a paragraph that is exactly "hi", so the sent message "!say hi" does not
    // count as an answer.
    await untilAnswered(1);
  }

  /** Waits until the model has answered this many times. */
  const untilAnswered = (count: number) =>
    expect.poll(() => page.locator('main p', { hasText: /^hi$/ }).count()).toBe(count);

  /** Lets the model refuse the token, so that the application has to refresh it and send the request again. */
  async function askWithEndedToken(): Promise<void> {
    standIn.token = 'ended';
    await send(page, '!say hi');
    // A changed value shows that the token was refreshed. The count in the next line is the total
    // in the chat: one answer from `finishAndChat` and one from here.
    await expect.poll(() => standIn.token).not.toBe('ended');
    await untilAnswered(2);
  }

  test('ChatGPT: a click signs in, and the tokens are renewed until the provider refuses', async () => {
    await start();
    await chooseMethod('Codex', 'ChatGPT Plus/Pro');
    await comeBack(await beginSignIn('ChatGPT'));
    await finishAndChat();

    await askWithEndedToken();

    standIn.token = 'ended';
    standIn.refusesTokens = true;
    // Forgets the requests of the earlier refresh. Two messages follow, and together they may
    // cause a single token request: after the refusal, the second message must fail without asking
    // the provider again.
    standIn.requests.length = 0;
    for (let i = 0; i < 2; i++) {
      await send(page, 'Hello');
      await expect.poll(() => page.getByText('No ChatGPT tokens available').count()).toBe(i + 1);
    }
    expect(standIn.requests.filter((path) => path.endsWith('/oauth/token'))).toHaveLength(1);
    await application.quit();
    // There is no poll here, so the cleanup has to be complete when `quit` returns.
    expect(leftovers()).toEqual([]);
    expect(readFileSync(join(configDir(home), 'logs', 'main.log'), 'utf8')).not.toMatch(/refresh-\d|eyJ/);
  });

  test('ChatGPT: a sign-in uses another port if necessary, and leaves nothing behind, however it ends', async () => {
    // Occupies the first port. The test waits for "listening", since the port might otherwise
    // still be free when the runtime tries it.
    const otherProgram = createServer((socket) => socket.end()).listen(1455, '127.0.0.1');
    await once(otherProgram, 'listening');
    await start();
    await chooseMethod('Codex', 'ChatGPT Plus/Pro');
    expect((await beginSignIn('ChatGPT')).searchParams.get('redirect_uri')).toContain(':1457/');
    await button('戻る').click();
    await expect.poll(leftovers).toEqual([]);

    otherProgram.close();
    // The wizard has kept the chosen method, so one click leads back to the sign-in.
    await button('次へ').click();
    await comeBack(await beginSignIn('ChatGPT'), 'error=access_denied');
    expect(await alertText()).toBe('サインインを完了できませんでした。もう一度お試しください。');
    await expect.poll(leftovers).toEqual([]);

    await beginSignIn('ChatGPT');
    // A killed application cannot clean up. Its runtimes must still end, one private folder
    // remains, and the next start has to remove it.
    await application.quit('SIGKILL');
    await expect.poll(runtimes).toEqual([]);
    expect(privateFolders()).toHaveLength(1);
    await start();
    await expect.poll(privateFolders).toEqual([]);

    await chooseMethod('Codex', 'ChatGPT Plus/Pro');
    await beginSignIn('ChatGPT');
    // With this option Playwright runs the page's unload handlers and does not wait for the page
    // to close, hence the poll.
    await page.close({ runBeforeUnload: true });
    await expect.poll(leftovers).toEqual([]);
  });

  test('ChatGPT: if Codex offers no sign-in, the wizard says so, and a key still works', async () => {
    const program = join(home, 'codex');
    // The single quotes around `$id` close and reopen the quoted text of `echo`, so the shell
    // inserts its counter. The second line that the program reads is answered with `"id":"2"`.
    const answer = `{"id":"'$id'","error":{"code":-32600,"message":"Invalid request: unknown variant"}}`;
    const script = `#!/bin/sh\nid=0\nwhile read -r _; do id=$((id + 1)); echo '${answer}'; done\n`;
    writeFileSync(program, script, { mode: 0o755 });
    await start({ CODEX_PATH: program });
    await chooseMethod('Codex', 'ChatGPT Plus/Pro');
    await button('ChatGPTでサインイン').click();
    expect(await alertText()).toContain('APIキーでの接続は、そのまま利用できます。');
    await button('戻る').click();
    await chooseMethod('Codex', 'OpenAI API Key');
    await page.getByLabel('API Key', { exact: true }).waitFor();
  });

  test('Copilot: a click signs in, without a device code', async () => {
    await start();
    await chooseMethod('GitHub Copilot', 'Copilot · GitHub');
    await page.getByText('リポジトリ、Gist、Codespaces、組織').waitFor();
    await beginSignIn('GitHub');
    await button('戻る').click();
    await expect.poll(leftovers).toEqual([]);

    await button('次へ').click();
    await comeBack(await beginSignIn('GitHub'), 'error=access_denied');
    expect(await alertText()).toBe('サインインを完了できませんでした。もう一度お試しください。');

    await beginSignIn('GitHub');
    // The runtime dies in the middle of a sign-in. The wizard must report this like a refusal, and
    // the next attempt must work from the same page.
    for (const { pid } of runtimes()) process.kill(pid, 'SIGKILL');
    expect(await alertText()).toBe('サインインを完了できませんでした。もう一度お試しください。');
    await comeBack(await beginSignIn('GitHub'));
    await finishAndChat();
  });

  test('Claude: its runtime signs in only if the environment allows it, and only with the complete code', async () => {
    await start({ TOLVAN_CLAUDE_SIGN_IN: 'runtime' });
    await chooseMethod('Claude', 'Claude Pro/Max');
    const enter = async (code: string) => {
      await page.getByLabel('Authorization Code').fill(code);
      await button('次へ').click();
    };
    await beginSignIn('Claude');
    await button('キャンセル').click();
    await expect.poll(leftovers).toEqual([]);

    // The complete code consists of the code, a "#" and the state from the address. With the state
    // "abc" that is "good#abc". "good" alone brings up the hint to copy everything, and the same
    // sign-in then accepts the complete code.
    const state = (await beginSignIn('Claude')).searchParams.get('state');
    await enter('good');
    expect(await alertText()).toContain('ページに表示されたコードをすべてコピーして');
    await enter(`good#${state}`);
    await finishAndChat();
    await askWithEndedToken();
  });
});
