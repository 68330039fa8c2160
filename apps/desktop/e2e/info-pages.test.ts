import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sourceConfig, startReferenceServer } from '@zorva-agent/shared/sources/test-sources';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { routes } from '../src/shared/routes.ts';
import { startSample, type RunningSample } from './sample-home.ts';
import { flashes } from './settings-driver.ts';
import { escapeFrom, go, routeOf, started, untilClosed } from './window-driver.ts';

const LONG_PATH = '^/v2/orders/[0-9]+/shipments/[0-9]+/tracking-events/search$';

let sample: RunningSample;
let page: Page;
let server: { command: string; args?: string[] };

beforeAll(async () => {
  const { mcp } = await startReferenceServer('stdio');
  if (mcp.transport !== 'stdio') throw new Error('Not a local server');
  server = mcp;
  sample = await startSample({
    withSessions: false,
    prepare({ write, home, project }) {
      write('sources/all/config.json', countedServer(home));
      write('sources/folder/config.json', sourceConfig('folder', { local: { path: project } }));
      write(
        'sources/shop/config.json',
        sourceConfig('shop', {
          api: { baseUrl: 'https://ann:s3cret@shop.example/v2?key=s3cret', authType: 'none' },
          connectionError: 'No answer from https://shop.example/v2?key=s3cret',
        }),
      );
      write('sources/shop/permissions.json', {
        blockedTools: ['WebFetch'],
        allowedApiEndpoints: [{ method: 'POST', path: LONG_PATH, comment: '配送状況の検索' }],
      });
      write('skills/tidy/SKILL.md', skillFile('Tidies up', 'alwaysAllow: [Bash]\n'));
      write('skills/議事録 2/SKILL.md', `${skillFile('Minutes')} See [the sample](見本/第1回.txt) and [all](見本).`);
      write('skills/議事録 2/見本/第1回.txt', '出席者');
      mkdirSync(join(home, '.agents/skills/everywhere'), { recursive: true });
      writeFileSync(join(home, '.agents/skills/everywhere/SKILL.md'), skillFile('Of all workspaces'));
    },
  });
  page = await started(await sample.application.onlyPage());
});

afterAll(() => sample.stop());

/**
 * Returns a configuration for the test's MCP server. At each start, the server adds one character to a file, so that
 * the test can count the starts.
 */
function countedServer(home: string, args = server.args ?? []): object {
  const counter = join(home, 'count.cjs');
  writeFileSync(counter, `require('node:fs').appendFileSync(__dirname + '/starts', 'x')`);
  return sourceConfig('all', { mcp: { transport: 'stdio', command: server.command, args: ['-r', counter, ...args] } });
}

const skillFile = (description: string, more = '') => `---\nname: Tidy\ndescription: ${description}\n${more}---\nSort.`;
const starts = () => readFileSync(join(sample.home, 'starts'), 'utf8').length;
const section = (name: string) => page.getByRole('region', { name, exact: true });
const verdict = (tool: string) =>
  section('ツール').getByRole('row').filter({ hasText: tool }).first().getByRole('cell').first().textContent();
const showSource = (sourceSlug: string) => go(page, routes.view.sources({ sourceSlug }));
const openMenu = (title: string) => page.locator('header').getByRole('button', { name: title, exact: true }).click();

test('a local server shows its tools, and is restarted only by changes that concern it', async () => {
  await showSource('all');
  expect(await verdict('get-sum')).toBe('Allowed');
  expect(await verdict('toggle-simulated-logging')).toBe('Ask');

  sample.write('sources/folder/permissions.json', { blockedTools: ['WebSearch'] });
  sample.write('sources/all/guide.md', '# 使い方');
  await section('ドキュメント').getByRole('heading', { name: '使い方' }).waitFor();
  sample.write('sources/all/permissions.json', { allowedMcpPatterns: ['toggle'] });
  await expect.poll(() => verdict('toggle-simulated-logging')).toBe('Allowed');
  expect(starts()).toBe(2);

  sample.write('permissions.json', { blockedTools: ['mcp__all__get-sum'] });
  await expect.poll(() => verdict('get-sum')).toBe('Ask');

  // The page does not receive the server's arguments, but must notice that they have changed.
  sample.write('sources/all/config.json', countedServer(sample.home, ['-e', 'process.exit(3)']));
  await section('ツール').getByRole('status').filter({ hasText: /\w/ }).waitFor();
  await section('権限').getByRole('button', { name: 'toggle' }).waitFor();

  const before = starts();
  await page.evaluate((id) => window.appBridge.updateWorkspaceSetting(id, 'localMcpEnabled', false), 'sample');
  await page.getByText('ソースは無効です').waitFor();
  await section('ツール').getByText('Local MCP servers are disabled').waitFor();
  expect(starts()).toBe(before);
});

test('the page of an API shows no secret, and its rules can be sorted, copied and enlarged by keyboard', async () => {
  await showSource('shop');
  await section('接続').getByRole('button', { name: 'https://shop.example/v2?key=' }).waitFor();
  await section('接続').getByText('No answer from').waitFor();
  expect(await page.content()).not.toContain('s3cret');

  await section('権限').getByRole('button', { name: 'アクセス' }).press('Enter');
  await expect.poll(() => section('権限').locator('td:first-child').allTextContents()).toEqual(['Allowed', 'Blocked']);
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await flashes(page, 'パターンをコピーしました', () =>
    section('権限').getByRole('button', { name: 'POST' }).press('Enter'),
  );
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(`POST ${LONG_PATH}`);

  await section('権限').getByRole('button', { name: 'フルスクリーン表示' }).press('Enter');
  await page.getByRole('dialog').getByText('2件のルール').waitFor();
  const layer = (selector: string) =>
    page.locator(selector).evaluate((element) => Number(getComputedStyle(element).zIndex));
  await page.getByRole('dialog').getByRole('button', { name: 'POST' }).focus();
  expect(await layer('[data-radix-popper-content-wrapper]')).toBeGreaterThan(await layer('[role=dialog]'));
  await page.keyboard.press('Escape');
  await untilClosed(page, 'dialog');
});

test.each(['{"blockedTools": [', 'null', '{"blockedTools": "Bash"}', '{"allowedApiEndpoints": [null]}'])(
  'the permissions file %s is reported as damaged until it is repaired',
  async (content) => {
    await showSource('shop');
    sample.write('sources/shop/permissions.json', content);
    await section('権限').getByText('権限ファイルが壊れています').waitFor();
    sample.write('sources/shop/permissions.json', { blockedTools: ['Mended'] });
    await section('権限').getByRole('button', { name: 'Mended' }).waitFor();
  },
);

test('a deleted source has no page any more, and deleting keeps the list filtered by the same type', async () => {
  await showSource('folder');
  await section('接続').getByRole('button', { name: sample.project }).waitFor();
  rmSync(join(sample.workspace.rootPath, 'sources/folder'), { recursive: true });
  await section('接続').getByRole('button', { name: sample.project }).waitFor({ state: 'detached' });
  await showSource('folder');
  await page.getByText('Source not found').waitFor();

  await go(page, routes.view.sources({ type: 'api', sourceSlug: 'shop' }));
  await openMenu('SHOP');
  await flashes(page, 'Deleted source: SHOP', () => page.getByRole('menuitem', { name: 'ソースを削除' }).click());
  await expect.poll(() => routeOf(page)).toMatch(/^sources\/api(?!.*shop)/);
});

test("the page of a skill follows its file, and only the workspace's own can be deleted", async () => {
  await go(page, routes.view.skills('everywhere'));
  await section('メタデータ').getByText('Of all workspaces').waitFor();
  await openMenu('Tidy');
  await expect.poll(() => page.getByRole('menuitem').count()).toBe(2);
  await escapeFrom(page, 'menu');

  await go(page, routes.view.skills('tidy'));
  await section('権限モード').waitFor();
  sample.write('skills/tidy/SKILL.md', skillFile('Sweeps too'));
  await section('メタデータ').getByText('Sweeps too').waitFor();
  expect(await section('権限モード').count()).toBe(0);

  await openMenu('Tidy');
  await flashes(page, 'Deleted skill: Tidy', () => page.getByRole('menuitem', { name: 'スキルを削除' }).click());
  expect(existsSync(join(sample.workspace.rootPath, 'skills/tidy'))).toBe(false);
  await expect.poll(() => routeOf(page)).not.toContain('tidy');
});

test('a skill with a Japanese name and a space opens in a new window, and its links lead to the files beside it', async () => {
  await go(page, routes.view.skills('議事録 2'));
  await openMenu('Tidy');
  const second = await sample.application.newPage(() =>
    page.getByRole('menuitem', { name: '新しいウィンドウで開く' }).click(),
  );
  await second.getByRole('region', { name: 'メタデータ' }).getByText('Minutes').waitFor();
  await second.getByRole('link', { name: 'the sample' }).click();
  await second.getByRole('dialog').getByText('出席者').waitFor();
});
