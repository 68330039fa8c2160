/*
 * Drives one application through a chain of tests, against a fake model provider and a simulated
 * sign-in service. The variables page and user stand for the window in use; sitAt sets both, and
 * the helpers at the end read them when they are called. A typical test registers replies with the
 * provider, sends a message, waits for the answer and then checks files or recorded requests.
 * Sessions, files and connections stay in the home folder from test to test, so the order matters,
 * and after a failure the remaining tests are skipped.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type FakeProvider, startFakeProvider, type ToolCall } from '@zorva-agent/fake-provider';
import { sourceConfig, startApi } from '@zorva-agent/shared/sources/test-sources';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { pickFiles } from './composer-driver.ts';
import { KeyboardUser } from './keyboard-user.ts';
import { configDir, emptyHome, RunningApplication } from './running-application.ts';
import { fakeBrowser, startSignInProvider } from './sign-in-provider.ts';
import { composer, escapeFrom, started, untilClosed } from './window-driver.ts';

// Tests the first day of a new user, from an empty home folder and only by keyboard. Uses the real runtimes; only the
// model and the services are simulated. Each test continues where the previous one ended.

const home = emptyHome();
const project = join(home, 'shop');
const cart = join(project, 'cart.js');
const workspace = join(home, '.zorva-agent', 'workspaces', 'my-workspace');
/**
 * The title that the fake model gives to the first session. Later tests find that session in the
 * list by this text.
 */
const TITLE = 'カートの合計';

let provider: FakeProvider;
let signIn: Awaited<ReturnType<typeof startSignInProvider>>;
/**
 * Kept for the whole run, because the restart in the quit test needs the same addresses of the
 * simulated services.
 */
let env: NodeJS.ProcessEnv;
let application: RunningApplication;
let page: Page;
let user: KeyboardUser;
/**
 * Collects the errors of each window passed to sitAt, and is not emptied between tests.
 */
const consoleErrors: string[] = [];
let hasGoneWrong = false;

beforeAll(async () => {
  mkdirSync(project);
  // Returns the number of prices, so [100, 200] gives 2 and not 300. The plan test has the agent
  // replace the text "prices.length", so this line must contain it.
  writeFileSync(cart, 'export const total = (prices) => prices.length;\n');
  // Both servers must be running before the environment is put together, because it contains their
  // addresses.
  [provider, signIn] = await Promise.all([startFakeProvider(), startSignInProvider()]);
  const copilot = { COPILOT_API_URL: provider.url, COPILOT_DEBUG_GITHUB_API_URL: provider.url };
  env = { ...signIn.env, ...fakeBrowser(home).env, ...copilot };
  application = await RunningApplication.start(home, { env });
  // Does not wait with started here. The first test does that at its end, once the wizard is
  // finished.
  await sitAt(await application.onlyPage());
});

beforeEach(({ skip, onTestFailed }) => {
  skip(hasGoneWrong, 'the day has ended at an earlier step');
  onTestFailed(() => void (hasGoneWrong = true));
});

afterEach(() => expect(consoleErrors).toEqual([]));

afterAll(async () => {
  await application.stop();
  signIn.close();
  await provider.close();
});

test('the wizard connects a server of my own', async () => {
  await user.use(button('はじめる'));
  await user.use(button(/^Anthropic API Key/));
  await user.use(button('次へ'));
  await user.use(button(/^Endpoint/));
  await user.choose('Custom');
  // Sends the model requests of this connection to the fake provider, which records them for the
  // later checks.
  await user.fill(field('Base URL'), provider.url);
  await user.press('Enter');
  await finishWizard();
  await started(page);
});

test('I set up an agent that reports every minute', async () => {
  await user.press('ControlOrMeta+1');
  await user.use(button('エージェント'), 'ArrowDown');
  await user.use(button('新規エージェント'));
  await user.fill(field('スラッグ'), 'clerk');
  await user.fill(field('名前'), '書記');
  await user.use(button('作成'));
  await user.use(page.getByRole('main').getByRole('button', { name: /^書記.*clerk/ }));
  await user.use(button('スケジュールを追加'));
  await user.fill(field('cron'), '* * * * *');
  await user.fill(field('実行するプロンプト'), '在庫を報告して');
  // The schedule fires every minute from now on, so the reply is registered here, although the
  // report is only read several tests later.
  onMessage('在庫を報告して', [], '在庫は十分です。');
});

test('in my project folder, Explore changes nothing until I accept its plan', async () => {
  await user.newSession();
  await user.use(button('Work in Folder'));
  await page.getByRole('option', { name: 'フォルダを選択...' }).waitFor();
  await user.press('Enter');
  await expect.poll(() => field('フォルダーのパス').inputValue()).toBe(home);
  await user.fill(field('フォルダーのパス'), project);
  await user.use(button('選択'));
  await button('shop').waitFor();
  await user.expectAt(composer(page));

  // The draft already carries the id that the session will have. The path of the plan can
  // therefore be worked out before the first message is sent.
  const sessionId = await page.locator('[data-draft-id]').getAttribute('data-draft-id');
  const planPath = join(workspace, 'sessions', String(sessionId), 'plans', 'plan.md');
  // Used twice: first in Explore, where it must leave the file alone, and again after the plan has
  // been accepted.
  const edit = { name: 'Edit', input: { file_path: cart, old_string: 'prices.length', new_string: 'sum(prices)' } };
  // Answers the request for a title, which is recognised by having no tools. The rules of
  // onMessage require tools, so the two never match the same request.
  provider.use({ when: ({ tools, userText }) => !tools.length && userText.includes('合計が'), reply: { text: TITLE } });
  onMessage('合計が違います', [
    { name: 'Read', input: { file_path: cart } },
    edit,
    { name: 'Write', input: { file_path: planPath, content: '# 計画\n\n個数ではなく価格を足します。' } },
    { name: 'mcp__session__SubmitPlan', input: { planPath } },
  ]);
  await user.say('合計が違います');
  await user.readAnswer('個数ではなく価格を足します。');
  // The agent has already tried the edit at this point, before it submitted the plan, so the old
  // text shows that the edit had no effect.
  expect(readFileSync(cart, 'utf8')).toContain('prices.length');

  onMessage('Plan approved', [edit], '合計を直しました。');
  await user.useAbove(button('Accept Plan'));
  await user.choose(/immediately/);
  await user.readAnswer('合計を直しました。');
  expect(readFileSync(cart, 'utf8')).toContain('sum(prices)');
  await user.expectAt(composer(page));
});

test('I read the diff', async () => {
  const turn = page.locator('[data-turn]', { hasText: '合計を直しました。' });
  await user.useAbove(turn.getByRole('button', { expanded: false }).first());
  await user.use(turn.getByRole('button', { name: /Edit.*cart\.js/ }).last());
  await page.getByRole('dialog').getByText('sum(prices)').waitFor();
  await escapeFrom(page, 'dialog');
});

test('the agent connects our stock service, asks me for its key, and draws what it finds', async () => {
  // Gives the same list for any request. The recorded requests show later what was really asked
  // for.
  const stock = await startApi((_, response) => response.end('[{"item":"りんご","count":12}]'));
  onTestFinished(stock.close);
  const content = JSON.stringify(sourceConfig('stock', { api: { baseUrl: stock.url, authType: 'bearer' } }));
  // Leaves the final answer empty. The visible one belongs to the next rule, which takes over once
  // the key has been entered.
  onMessage('在庫APIにつないで', [
    { name: 'Write', input: { file_path: join(workspace, 'sources', 'stock', 'config.json'), content } },
    { name: 'mcp__session__source_credential_prompt', input: { sourceSlug: 'stock', mode: 'bearer' } },
  ]);
  const columns = ['item', 'count'].map((key) => ({ key, label: key }));
  provider.use({
    when: 'Authentication completed for stock',
    // Round 0 calls the new source. The following round puts the raw result into the table as its
    // rows, here [{"item":"りんご","count":12}], so the cell found below can only come from the
    // service's response.
    reply: ({ round, toolResults }) => {
      if (round === 0) return { tool: { name: 'mcp__stock__api_stock', input: { method: 'GET', path: 'items' } } };
      const table = `{"columns":${JSON.stringify(columns)},"rows":${toolResults[0]}}`;
      return {
        text: `\`\`\`datatable\n${table}\n\`\`\`\n\n\`\`\`mermaid\ngraph LR\n  倉庫 --> 店舗\n\`\`\`\n\n以上です。`,
      };
    },
  });
  await user.say('在庫APIにつないで');
  await user.expectAt(page.getByLabel('Bearer Token'));
  await user.write('my-stock-key');
  await user.press('Enter');

  const answer = await user.readAnswer('以上です。');
  // Shows that the path from the tool call and the key typed by the user both reached the service.
  expect(stock.requests.at(-1)).toMatchObject({ url: '/items', headers: { authorization: 'Bearer my-stock-key' } });
  await answer.getByRole('cell', { name: 'りんご' }).waitFor();
  await answer.locator('svg', { hasText: '倉庫' }).waitFor();
  await button(/^ソース 1/).waitFor();
});

test('I attach a file, and in Ask mode a command waits for my yes', async () => {
  await user.useAbove(button('Execute'));
  await user.expectAt(page.getByRole('combobox', { name: 'コマンド' }));
  await user.write('ask');
  // Waits until the typed text has moved the selection, because Enter takes whichever option is
  // selected at that moment.
  await page.getByRole('option', { name: 'Ask to Edit', selected: true }).waitFor();
  await user.press('Enter');
  await untilClosed(page, 'dialog');

  const order = join(home, 'order.txt');
  writeFileSync(order, 'みかん 3箱');
  await pickFiles(page, () => user.use(button('Attach Files')), [order]);
  await page.getByRole('list', { name: '添付ファイル' }).getByText('order.txt').waitFor();
  provider.use({
    when: '注文を保存して',
    reply: ({ round }) => {
      // Reads the location of the attachment from the recorded request, just as a real model would
      // have to. From "[Stored at: /a/b.txt]" it takes "/a/b.txt", and the command becomes "cp
      // /a/b.txt order.txt". The relative target ends up in the project folder, where the checks
      // below look for it.
      const stored = /\[Stored at: (.+?)\]/.exec(JSON.stringify(requestAbout('注文を保存して')?.body))?.[1];
      const command = `cp ${stored} order.txt`;
      return round === 0 ? { tool: { name: 'Bash', input: { command } } } : { text: '保存しました。' };
    },
  });
  await user.say('注文を保存して');
  await button('許可').waitFor();
  // The command must not have run while the question is still open.
  expect(existsSync(join(project, 'order.txt'))).toBe(false);
  await user.use(button('許可'));
  await user.readAnswer('保存しました。');
  expect(readFileSync(join(project, 'order.txt'), 'utf8')).toBe('みかん 3箱');
});

test('I label the session', async () => {
  await user.expectAt(composer(page));
  await page.keyboard.type('#bug');
  await page.getByRole('option', { name: /Bug/, selected: true }).waitFor();
  await user.press('Enter');
  await rows(TITLE).getByText('Bug').waitFor();
});

test('Copilot signs in, and answers in a session of its own', async () => {
  signIn.isDeviceApproved = true;
  await openConnections();
  await user.use(button(/接続を追加/));
  await user.reach(page.getByRole('tab', { name: 'Claude' }));
  // Within the row of tabs the arrow keys move the focus, so Copilot is reached from Claude.
  await user.reach(page.getByRole('tab', { name: 'Copilot' }), 'ArrowRight');
  await user.use(button(/^Copilot · GitHub/));
  await user.use(button('次へ'));
  await user.use(button('GitHubでサインイン'));
  await finishWizard();
  await chatWith('GitHub Copilot', 'gpt-5', 'bash');
});

test('a search finds the morning’s work, and a second window shows it too', async () => {
  await user.press('ControlOrMeta+f');
  await user.expectAt(field('セッションを検索'));
  await user.write('直しました');
  // The searched words occur in the answer that ended the plan test, not in the title. The list
  // must shrink to that one session, so the Copilot session has to disappear.
  await expect.poll(() => rows('').allInnerTexts()).toEqual([expect.stringContaining(TITLE)]);
  await user.press('ArrowDown');
  await user.readAnswer('保存しました。');

  // Keeps the first window, because sitAt points page to the second one. Both show the same
  // session, so a message sent in one must appear in the other.
  const first = page;
  await sitAt(await started(await application.newPage(() => user.press('ControlOrMeta+Shift+n'))));
  await user.openFromList(rows(TITLE));
  await user.say('!say 別のウィンドウから');
  await first.locator('article', { hasText: '別のウィンドウから' }).waitFor();
  await user.readAnswer('別のウィンドウから');
});

test('meanwhile the agent has reported', async () => {
  // The schedule may have fired several times by now, so more than one row can match, and one of
  // them is enough.
  await user.openFromList(rows('[clerk]').last());
  await user.readAnswer('在庫は十分です。');
});

test('I quit; the next start has both windows, my draft, and an agent that remembers', async () => {
  await user.openFromList(rows(TITLE));
  await user.reach(composer(page));
  await user.write('続きは明日');
  // Starts listening before the keys are pressed. Otherwise a quick exit could go unnoticed and
  // the test would wait forever for it.
  const ended = once(application.process, 'exit');
  await user.press('ControlOrMeta+q').catch(() => {}); // The window may close before the key is released.
  // Exit code 0 and no signal: the process ended by itself and was not killed.
  expect(await ended).toEqual([0, null]);

  // Adds a connection for Codex to the configuration file. The wizard cannot create this connection, because it only
  // offers OpenAI's own address for Codex.
  const file = join(configDir(home), 'config.json');
  // The file is changed while no application is running, so nothing can overwrite the new
  // connection before the next start reads it.
  const config = JSON.parse(readFileSync(file, 'utf8'));
  const access = { providerType: 'openai_compat', authType: 'api_key_with_endpoint', baseUrl: provider.url };
  config.llmConnections.push({ slug: 'own', name: 'Own server', ...access, models: ['gpt-5.3-codex'] });
  writeFileSync(file, JSON.stringify(config));

  application = await RunningApplication.start(home, { env });
  // Each window needs its own sitAt so that its console errors are collected. Afterwards page and
  // user stand for the last window of the list, and the draft is expected there.
  for (const window of await application.waitForPages(2)) await sitAt(await started(window));
  await expect.poll(() => composer(page).innerText()).toContain('続きは明日');
  await rows(TITLE).getByText('Bug').waitFor();
  onMessage('続きは明日', [], 'おはようございます。');
  await user.reach(composer(page));
  await user.press('Enter');
  await user.readAnswer('おはようございます。');
  // The request made after the restart must contain an answer from before it, which shows that the
  // conversation was carried over.
  expect(JSON.stringify(requestAbout('続きは明日')?.body)).toContain('合計を直しました。');
});

test('Codex gets its key, and answers too', async () => {
  await openConnections();
  await user.use(button('Own server の操作'));
  await user.choose('再認証');
  await user.fill(page.getByLabel('API Key', { exact: true }), 'my-own-key');
  await user.press('Enter');
  await finishWizard();
  await chatWith('Own server', 'Codex', 'shell_command');
});

test('I move back to the sidebar without changing the mode, and create a workspace for the evening', async () => {
  await user.useAbove(button(/^Select workspace/));
  // The menu is open now and may hide the main area from queries by role, hence includeHidden.
  // Explore must still be shown, so moving the focus past the mode button has not changed the
  // mode.
  await page.getByRole('main', { includeHidden: true }).getByText('Explore', { exact: true }).waitFor();
  await user.choose('ワークスペースを追加...');
  await user.use(button(/^新規作成/));
  await user.fill(field('ワークスペース名'), '趣味');
  await user.press('Enter');
  await button(/^Select workspace/)
    .getByText('趣味')
    .waitFor();
  await expect.poll(() => rows('').count()).toBe(0);
});

/**
 * These helpers are functions because page changes with the window. A locator made earlier stays
 * with its old window.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
const rows = (hasText: string) => page.locator('[data-session-id]', { hasText });
/**
 * Leaves out requests without tools, such as the one that asks for the first session's title.
 */
const requestsAbout = (text: string) =>
  provider.requests.filter(({ turn }) => turn?.tools.length && turn.userText.includes(text));
/**
 * The newest match, or undefined if there is none, which is why callers write "?.body".
 */
const requestAbout = (text: string) => requestsAbout(text).at(-1);

async function sitAt(window: Page): Promise<void> {
  page = window;
  user = new KeyboardUser(window);
  // Listens first and fetches the earlier messages afterwards. The other way round, an error that
  // occurs between the two steps would be lost.
  window.on('console', (message) => message.type() === 'error' && consoleErrors.push(message.text()));
  const earlier = await window.consoleMessages();
  consoleErrors.push(...earlier.filter((message) => message.type() === 'error').map((message) => message.text()));
}

/** Makes the model call these tools one after the other when it reads the text, and then answer. */
function onMessage(text: string, tools: ToolCall[], answer = ''): void {
  // With the tools Read and Edit, for example, the reply has three steps: the two calls in this
  // order, then the text.
  provider.use({
    when: (turn) => turn.tools.length > 0 && turn.userText.includes(text),
    reply: [...tools.map((tool) => ({ tool })), { text: answer }],
  });
}

async function openConnections(): Promise<void> {
  await user.press('ControlOrMeta+,');
  await user.use(button(/^AI /));
}

async function finishWizard(): Promise<void> {
  await page.getByRole('heading', { name: '準備完了！' }).waitFor();
  await user.use(button('はじめる'));
  // Also returns if there is no dialog at all, because waiting for "detached" is then satisfied at
  // once.
  await untilClosed(page, 'dialog');
}

/** Starts a session with this connection and model. Recognises the runtime by the name of its shell tool. */
async function chatWith(connection: string, model: string, shellTool: string): Promise<void> {
  await user.newSession();
  await user.use(button(/^モデル/));
  // The anchors keep "gpt-5" from also matching a longer name that starts the same way.
  await user.choose(connection, new RegExp(`^${model}$`));
  // The connection's name makes the text unique to this conversation, so requestsAbout finds no
  // requests of another connection.
  await user.say(`!say ${connection} です`);
  await user.readAnswer(`${connection} です`);
  // Several requests contain this text, among them the one for the session's title. So the tools of all are looked at.
  const tools = requestsAbout(`${connection} です`).flatMap(({ turn }) => turn?.tools ?? []);
  // Compares whole names including their case, so "bash" does not match the "Bash" tool that an
  // earlier test calls.
  expect(tools).toContain(shellTool);
}
