/*
 * Drives the agent and team pages in the window of one running application, and compares what they
 * show with what `appBridge` returns and with files on the disk. The tests share `sample` and
 * `page` and depend on their order: the second one creates the agents `sales-bot` and `writer`,
 * the third damages and repairs the file of `sales-bot`, and the last one joins both agents in a
 * team.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { configDir } from './running-application.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { go, openWorkspace, routeOf, started } from './window-driver.ts';

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample({
    prepare: ({ write }) => {
      // The variable is filled in when a hook runs. For the label `urgent`, the command appends
      // the line `urgent`, and the prompt becomes `!say Seen urgent`. Because `>>` appends, a
      // second run would leave two lines and fail the comparison in the first test.
      const hooks = [
        { type: 'command', command: 'echo "$ZORVA_LABEL" >> ~/labels' },
        { type: 'prompt', prompt: '!say Seen $ZORVA_LABEL' },
      ];
      write('hooks.json', { hooks: { LabelAdd: [{ permissionMode: 'allow-all', labels: ['research'], hooks }] } });
    },
  });
  page = await started(await sample.application.onlyPage());
});

afterAll(() => sample.stop());

const button = (name: string | RegExp) => page.locator('main').getByRole('button', { name, exact: true });
const field = (name: string) => page.locator('main').getByRole('textbox', { name, exact: true });
const sees = (text: string) => expect.poll(() => page.locator('main').innerText()).toContain(text);
/**
 * Asks the application instead of reading the form, so a match shows that an edit has left the
 * page. The slug is passed as an argument because the inner function runs in the page, where
 * variables of the test do not exist.
 */
const stored = (slug: string) => page.evaluate((slug) => window.appBridge.getAgent(slug), slug);

async function answer(question: string, choice = 'OK'): Promise<void> {
  // A name given as a string matches any part of the real one, so a question can be shortened, as
  // in `を削除しますか？`. Waiting until the dialog is gone keeps it from covering the next click.
  const dialog = page.getByRole('alertdialog', { name: question });
  await dialog.getByRole('button', { name: choice }).click();
  await dialog.waitFor({ state: 'detached' });
}

async function createAgent(slug: string, name: string): Promise<void> {
  // A refused slug leaves the form open, so the button is pressed only if the form is not there.
  // `isVisible` answers at once, so a caller must first let a closing form disappear.
  if (!(await field('スラッグ').isVisible())) await button('新規エージェント').click();
  await field('スラッグ').fill(slug);
  await field('名前').fill(name);
  await button('作成').click();
}

test('a label runs a command, and starts a session that the window lists', async () => {
  await page.evaluate(() => window.appBridge.sessionCommand('old', { type: 'setLabels', labels: ['urgent'] }));
  await page.locator('[data-session-id]', { hasText: 'Hook: !say Seen urgent' }).waitFor();
  const file = join(sample.home, 'labels');
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toBe('urgent\n');
  const log = () => readFileSync(join(sample.workspace.rootPath, 'events.jsonl'), 'utf8');
  // Takes the word after each `"type":"` and drops those that begin with `Sched`, so scheduler
  // entries do not matter. Exactly one `LabelAdd` must remain.
  await expect.poll(() => log().match(/(?<="type":")(?!Sched)\w+/g)).toEqual(['LabelAdd']);
});

test('agents are created and edited; with an invalid or used slug the form stays open', async () => {
  const openForm = async () => {
    await page.getByRole('button', { name: 'エージェントを作成', exact: true }).click();
    await field('スラッグ').waitFor();
  };
  await go(page, 'agents');
  await openForm(); // while the page is still loading
  await go(page, 'allSessions');
  await go(page, 'agents');
  await sees('エージェントはまだありません');
  // `count` does not wait, so the text for the empty list has to be seen first. Otherwise the form
  // could be absent only because the page has not loaded.
  expect(await field('スラッグ').count()).toBe(0);
  await openForm();
  // Spaces in a slug become hyphens: ` bot` turns into `-bot`, which is refused, while `Sales
  // Bot` turns into `sales-bot`, with one hyphen for two spaces and small letters.
  await createAgent(' bot', '営業');
  await answer('Invalid agent slug: "-bot".');
  expect(await field('名前').inputValue()).toBe('営業');
  await createAgent('Sales  Bot', '営業');
  await field('スラッグ').waitFor({ state: 'detached' });
  await sees('エージェント (1)');
  await createAgent('sales-bot', '書記');
  await answer('Agent with slug "sales-bot" already exists.');
  await createAgent('writer', '書記');

  await button(/^営業.*sales-bot/).click();
  await field('アイコン（絵文字）').fill('🦊');
  await page.getByRole('checkbox', { name: /コードレビュー/ }).check();
  await button('スケジュールを追加').click();
  // February has no 31st day, so the schedule is stored as enabled but never comes due while the
  // tests run.
  await field('cron').fill('0 0 31 2 *');
  await field('実行するプロンプト').fill('週報を書く');
  await expect
    .poll(() => stored('sales-bot'))
    .toMatchObject({
      icon: '🦊',
      skillSlugs: ['review'],
      schedules: [{ cron: '0 0 31 2 *', prompt: '週報を書く', enabled: true }],
    });
  // An emptied icon must disappear from the stored agent. An empty string in its place would still
  // count as a property and fail.
  await field('アイコン（絵文字）').fill('');
  await expect.poll(() => stored('sales-bot')).not.toHaveProperty('icon');
});

test('instructions typed while the file of an agent is damaged are saved after its repair', async () => {
  const fileIn = ({ id }: { id: string }) =>
    join(configDir(sample.home), 'workspaces', id, 'agents/sales-bot/agent.json');
  const file = fileIn(sample.workspace);
  // Read before the new text is typed, so this content lacks it. It later serves as the other
  // workspace's agent and as the repaired file.
  const content = readFileSync(file);
  // The file is damaged in the pause before the text is saved. If it was damaged earlier, the form could disappear first,
  // because the page may still be loading the agent after the previous save.
  await field('システムプロンプト').fill('敬語で書く');
  writeFileSync(file, '{ "name": ');
  await page.getByText('エージェントを保存できませんでした').first().waitFor();
  await sees('Agent not found');

  // Another workspace has an agent with the same name. The save is repeated there, and must not change that agent.
  const other = fileIn(sample.otherWorkspace);
  mkdirSync(dirname(other), { recursive: true });
  writeFileSync(other, content);
  await openWorkspace(page, sample.otherWorkspace.name);
  await page.evaluate(() => window.dispatchEvent(new Event('blur')));
  await go(page, 'agents/agent/sales-bot');
  await field('システムプロンプト').waitFor();
  expect(await field('システムプロンプト').inputValue()).not.toBe('敬語で書く');
  expect(readFileSync(other, 'utf8')).toBe(content.toString());
  await openWorkspace(page, sample.workspace.name);
  await go(page, 'agents/agent/sales-bot');

  // The restored file does not contain the typed text, so the form can show it only if the page
  // has kept it. Leaving the field then gives the page an occasion to save it.
  writeFileSync(file, content);
  await expect.poll(() => field('システムプロンプト').inputValue()).toBe('敬語で書く');
  await field('システムプロンプト').focus();
  await field('システムプロンプト').blur();
  await expect.poll(() => stored('sales-bot')).toMatchObject({ systemPrompt: '敬語で書く' });
});

test('a team is created and changed in bulk, stays when a member is deleted, and is deleted itself', async () => {
  const showTeams = async () => {
    await go(page, 'agents');
    await page.getByRole('tab', { name: /エージェントチーム/ }).click();
  };
  await showTeams();
  await button('新規チーム').click();
  await field('チーム名').fill('営業　チーム');
  await page.getByRole('checkbox', { name: /writer/ }).check();
  await button('チーム作成').click();
  await answer('チームには最低2つのエージェントを選択してください');
  await page.getByRole('checkbox', { name: /sales-bot/ }).check();
  await button('チーム作成').click();
  await sees('書記 → 営業');

  // Changes the agent as another window would do, while this page is open.
  await page.evaluate(() => window.appBridge.updateAgent('sales-bot', { systemPrompt: '敬語で書く' }));
  await expect.poll(() => page.locator('main').innerText()).not.toContain('受け側の指示文が未設定');
  await field('チーム方針プロンプト').fill('根拠を示す');
  await field('モデル（チーム一括）').fill('claude-haiku-4-5');
  await button('チームに一括適用').click();
  await answer('チーム内の 2 エージェントに一括変更を適用しますか？');
  await answer('チーム一括変更を適用しました');
  // The team's prompt is put before an agent's own one, separated by an empty line. `writer` has
  // no prompt yet and receives the team's text alone.
  expect(await stored('writer')).toMatchObject({ systemPrompt: '根拠を示す', model: 'claude-haiku-4-5' });
  expect(await stored('sales-bot')).toMatchObject({ systemPrompt: '根拠を示す\n\n敬語で書く' });

  await go(page, 'agents/agent/writer');
  await button('削除').click();
  await answer('Delete agent "writer"? This cannot be undone.');
  // Waits until the window has left the deleted agent by itself. A later change of route could
  // otherwise interfere with `showTeams`.
  await expect.poll(() => routeOf(page)).toBe('agents');
  await showTeams();
  await button(/フロー 1本/).click();
  await sees('writer は現在のワークスペースに存在しません');
  // After a reload the page has nothing left in memory, so the team with its missing member must
  // come from what was stored.
  await page.reload();
  await sees('writer は現在のワークスペースに存在しません');

  await showTeams();
  await button(/チーム を削除/).click();
  await answer('を削除しますか？');
  await sees('エージェントチームはまだありません');
});
