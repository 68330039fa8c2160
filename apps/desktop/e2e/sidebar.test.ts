/*
 * Operates the sidebar of one window by keyboard and pointer, and rewrites the workspace's files
 * beneath it to see rows, counts and the current view follow. Rows are found by their
 * `data-row-id`, and positions are compared through the order of these ids in the page. Before
 * each test the window returns to the same session, but files and opened groups stay as the
 * previous test left them. Tests therefore open a group only if it is closed, and write the files
 * they depend on.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getDefaultLabelConfig } from '@zorva-agent/shared/labels';
import { getDefaultStatusConfig } from '@zorva-agent/shared/statuses';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startSample, type RunningSample } from './sample-home.ts';
import { composer, escapeFrom, go, routeOf, started } from './window-driver.ts';

// Tests the sidebar and the lists beside it, and how they follow the workspace's files.

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample();
  page = await started(await sample.application.onlyPage());
  await page.setViewportSize({ width: 1400, height: 1000 });
});
afterAll(() => sample.stop());
beforeEach(() => show('allSessions/session/cart'));

const row = (id: string, on = page) => on.locator(`[data-row-id="nav:${id}"]`);
const count = (id: string, on = page) => row(id, on).locator('[data-count]').textContent();
const rowIds = (start = '') =>
  page
    .locator(`[data-row-id^="nav:${start}"]`)
    .evaluateAll((rows) => rows.map((one) => one.dataset.rowId?.split(':').at(-1)));
const focusedRow = () => page.evaluate(() => document.activeElement?.getAttribute('data-row-id')?.split(':').at(-1));
const route = () => routeOf(page);
const menuItem = (name: string) => page.getByRole('menuitem', { name });
const navigator = () => page.locator('[data-region="navigator"]');
const inWorkspace = (path: string) => join(sample.workspace.rootPath, path);
const readFile = (path: string) => readFileSync(inWorkspace(path), 'utf8');
const skillFile = (name: string) => `---\nname: ${name}\ndescription: For the test\n---\nDo it.\n`;

async function show(to: string): Promise<void> {
  await go(page, to);
  await expect.poll(route).toContain(to);
  await row('state:todo').waitFor();
}

async function enterSidebar(): Promise<void> {
  // Takes the focus away first, so that the shortcut alone decides which row receives it.
  await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
  await page.keyboard.press('ControlOrMeta+1');
}

test('the arrow keys move through the visible rows, and Enter has the same effect as a click', async () => {
  await row('labels').focus();
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await expect.poll(route).toMatch(/^label\/__all__/);
  await row('label:content').focus();
  await page.keyboard.press('ArrowLeft');
  // Closing `content` removes its child `design`. The children of `development` stay in the list
  // below, as that row is still open.
  await row('label:design').waitFor({ state: 'detached' });
  expect(await rowIds('label:')).toEqual([
    'content',
    'development',
    'automation',
    'bug',
    'code',
    'priority',
    'project',
  ]);

  const drawn = await rowIds();
  const walked = [];
  await page.keyboard.press('Home');
  // Runs once more than there are rows: with 3 rows it notes 4 ids. The last one shows that the
  // arrow key goes from the end back to the first row.
  while (walked.length <= drawn.length) {
    walked.push(await focusedRow());
    await page.keyboard.press('ArrowDown');
  }
  expect(walked).toEqual([...drawn, 'allSessions']);

  await row('state:done').press('Enter');
  await expect.poll(route).toBe('state/done/session/images');
  // Enter opens a status and must not pick it up for moving, as Space does.
  expect(await page.locator('[data-dragging]').count()).toBe(0);
  // PageDown leaves the rows for the workspace button. The shortcut then returns to the row of the
  // current view, not to the first one.
  await row('state:done').press('PageDown');
  expect(await page.locator(':focus').textContent()).toContain('Select workspace');
  await enterSidebar();
  expect(await focusedRow()).toBe('done');
});

test('in a low window, the row of the current view is visible, even after a restart', async () => {
  const size = page.viewportSize();
  await page.setViewportSize({ width: 800, height: 600 });
  const isInSight = (id: string) =>
    row(id).evaluate((one) => {
      const { x, y, width, height } = one.getBoundingClientRect();
      // Asks which element is drawn at the middle of the row. Outside the window the answer is
      // null, and a covered row yields another element, so both count as not in sight.
      return one.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  // The row must be out of sight at first, or the checks below would prove nothing about
  // scrolling.
  expect(await isInSight('settings')).toBe(false);
  await page.keyboard.press('ControlOrMeta+,');
  await expect.poll(() => isInSight('settings')).toBe(true);
  await page.reload();
  await started(page);
  await expect.poll(() => isInSight('settings')).toBe(true);
  await go(page, 'allSessions');
  await expect.poll(() => isInSight('allSessions')).toBe(true);
  // The following tests need the large window again, for example to drag between rows.
  if (size) await page.setViewportSize(size);
});

test('rows and counts follow the files, leave the focus in the message field, and change no other workspace', async () => {
  const other = await sample.application.newPage(() => page.evaluate(() => window.appBridge.openWorkspace('private')));
  await started(other);
  await row('state:todo', other).waitFor();
  // Keeps the text of the other workspace's sidebar, counts included, to show later that nothing
  // in it has changed.
  const otherBefore = await other.getByRole('navigation', { name: 'Main navigation' }).textContent();
  expect(await Promise.all(['allSessions', 'flagged', 'archived', 'state:todo'].map((id) => count(id)))).toEqual([
    '4',
    '1',
    '1',
    '2',
  ]);
  // The sidebar has had the focus once before the message field gets it. Redrawing the rows must
  // not take it back.
  await enterSidebar();
  await composer(page).click();

  sample.write('statuses/config.json', JSON.stringify(getDefaultStatusConfig()).replace('あとでやる', 'いつか'));
  // The quotes limit the replacement to a value that is exactly Priority. `replace` with a string
  // changes only the first match.
  sample.write('labels/config.json', JSON.stringify(getDefaultLabelConfig()).replace('"Priority"', '"優先度"'));
  sample.write('skills/second/SKILL.md', skillFile('Second'));
  const notes = { id: 'notes', slug: 'notes', name: 'Notes', enabled: true, provider: 'notes', type: 'local' };
  sample.write('sources/notes/config.json', { ...notes, local: { path: sample.project } });
  await expect.poll(() => row('state:backlog').textContent()).toContain('いつか');
  await expect.poll(() => page.locator('[data-session-id="cart"]').textContent()).toContain('優先度');
  await expect
    .poll(() => Promise.all(['skills', 'sources', 'sources:local'].map((id) => count(id))))
    .toEqual(['2', '2', '1']);

  expect(await composer(page).evaluate((field) => field === document.activeElement)).toBe(true);
  expect(await other.getByRole('navigation', { name: 'Main navigation' }).textContent()).toBe(otherBefore);
  // The timer lets the call return before its window closes. `onlyPage` then waits until a single
  // window is left.
  await other.evaluate(() => void setTimeout(() => window.appBridge.confirmCloseWindow()));
  await sample.application.onlyPage();
});

test('an invalid view shows the error in its expression, and works after its file is corrected', async () => {
  const views = (expression: string) => ({ version: 1, views: [{ id: 'mine', name: '自分用', expression }] });
  sample.write('views.json', views('isFlaged != true'));
  await row('views').press('ArrowRight');
  await row('view:mine').click();
  await navigator().getByRole('heading', { name: '自分用' }).waitFor();
  await page.getByText('Unknown field isFlaged').waitFor();
  // A view that cannot be evaluated lists nothing, rather than all sessions.
  expect(await page.locator('[data-session-id]').count()).toBe(0);
  sample.write('views.json', views('not sessionStatus == "todo"'));
  await expect.poll(() => page.locator('[data-session-id]').count()).toBe(2);
});

test('a view can be deleted in the menu of its row, and the others are not changed', async () => {
  const kept = { id: 'marked', name: '印あり', expression: 'isFlagged == true', color: 'accent' };
  sample.write('views.json', { version: 1, views: [kept, { id: 'all', name: '全部', expression: 'true' }] });
  // The group may still be open from the test before, so it is opened only if it is closed.
  if ((await row('views').getAttribute('aria-expanded')) === 'false') await row('views').press('ArrowRight');
  await row('view:all').click({ button: 'right' });
  await menuItem('ビューを削除').click();
  await row('view:all').waitFor({ state: 'detached' });
  // The remaining view must be complete, including its color.
  expect(JSON.parse(readFile('views.json')).views).toEqual([kept]);
  await row('views').click();
  // The group's row lists what its views find. Only the view of flagged sessions is left, and one
  // session is flagged.
  await expect.poll(() => page.locator('[data-session-id]').count()).toBe(1);
  expect(await row('views').getAttribute('aria-current')).toBe('page');
});

test('statuses are reordered by pointer and by keyboard, and a failed change is reverted', async () => {
  const stored = () => page.evaluate(async () => (await window.appBridge.listStatuses('sample')).map(({ id }) => id));
  // Waits until no animation is running. Rows that still move would give `drag` a position that is
  // wrong a moment later.
  const dropped = () =>
    expect
      .poll(() =>
        page.evaluate(() => document.getAnimations().filter(({ playState }) => playState === 'running').length),
      )
      .toBe(0);
  async function drag(from: string, to: string): Promise<void> {
    const target = await row(`state:${to}`).boundingBox();
    if (!target) throw new Error(`No row ${to}`);
    await row(`state:${from}`).hover();
    await page.mouse.down();
    // Moves in ten steps, so that the page sees a drag and not a single jump.
    await page.mouse.move(target.x + target.width / 2, target.y + target.height / 2, { steps: 10 });
    // Positions are announced from 1. `backlog` has index 0 in the first drag, so the text is
    // 件中1番目です. Letting go before this announcement could drop the status in its old place.
    const place = (await rowIds('state:')).indexOf(to) + 1;
    await page.getByText(`件中${place}番目です`).waitFor({ state: 'attached' });
    await page.mouse.up();
  }

  await drag('needs-review', 'backlog');
  await expect.poll(stored).toEqual(['needs-review', 'backlog', 'todo', 'done', 'cancelled']);
  // Letting go of the pointer must not count as a click, which would have opened the status.
  expect(await route()).toBe('allSessions/session/cart');

  await dropped();
  await row('state:done').press('Space');
  // Space has picked up the status, but the arrow keys move it only a moment later. So the key is pressed repeatedly,
  // until the status is in the last place. Further presses have no effect there.
  await expect
    .poll(async () => {
      await page.keyboard.press('ArrowDown');
      return page.getByText('5件中5番目です').count();
    })
    .toBe(1);
  await page.keyboard.press('Space');
  const order = ['needs-review', 'backlog', 'todo', 'cancelled', 'done'];
  await expect.poll(stored).toEqual(order);
  // The page has the same order as the file, and the focus has moved along with the status.
  expect([await rowIds('state:'), await focusedRow()]).toEqual([order, 'done']);

  const sound = readFile('statuses/config.json');
  sample.write('statuses/config.json', '{ "statuses": [');
  // The default statuses replace those of the damaged file.
  await expect.poll(() => rowIds('state:')).not.toEqual(order);
  await dropped();
  // The order is taken from the page after the rows have settled, because the refused change must
  // lead back to exactly this order.
  const shown = await rowIds('state:');
  await drag('done', 'todo');
  await page.getByText('ステータスの並べ替えに失敗しました').waitFor();
  expect(await rowIds('state:')).toEqual(shown);
  // Puts the sound file back, with the order made above.
  sample.write('statuses/config.json', sound);
});

test("a label's menu opens the edit popover, which names that label to the agent, and can also delete a label", async () => {
  if (!(await row('label:bug').isVisible())) await row('labels').press('ArrowRight');
  await row('label:bug').click({ button: 'right' });
  await menuItem('ラベルを編集').click();
  const popover = page.getByRole('dialog');
  await popover.locator('[contenteditable]').waitFor();
  expect(await row('label:bug').getAttribute('data-edit-active')).toBe('true');
  await popover.locator('[contenteditable]').fill('Make it red');
  await page.keyboard.press('Enter');
  // The typed text says only "it". The application must add the label's name and id, so that the
  // agent knows which label is meant.
  await sample.provider.waitFor((request) => request.turn?.userText.includes('the label "Bug" (id: "bug")'));
  await expect
    .poll(async () => {
      // Pressed again until the dialog is gone, so it does not matter how many presses it takes.
      await page.keyboard.press('Escape');
      return popover.count();
    })
    .toBe(0);
  await expect.poll(focusedRow).toBe('bug');
  // The conversation with the agent in the popover must not be counted among the sessions.
  expect(await count('allSessions')).toBe('4');

  await row('label:development').click({ button: 'right' });
  await menuItem('ラベルを削除').click();
  // `bug` lies below `development`, so deleting the parent has to remove its row as well.
  await row('label:bug').waitFor({ state: 'detached' });
});

test('deleting the status, label or view that is shown leads to the list of all sessions', async () => {
  const isAll = () => expect.poll(route).toBe('allSessions/session/cart');
  const statuses = getDefaultStatusConfig();
  // A copy of an existing status has all the fields that are needed. It must not be a second
  // default, so that mark is taken off.
  const waiting = { ...statuses.statuses[0], id: 'waiting', label: '返事待ち', isDefault: false };
  sample.write('statuses/config.json', { ...statuses, statuses: [...statuses.statuses, waiting] });
  await row('state:waiting').waitFor();
  await show('state/waiting/session/cart');
  sample.write('statuses/config.json', statuses);
  // Here the file itself loses the status, without any menu. The address must drop the list but
  // keep the open session.
  await isAll();

  // The previous test has deleted `development` and its children, so the labels are written anew.
  sample.write('labels/config.json', getDefaultLabelConfig());
  sample.write('views.json', { version: 1, views: [{ id: 'all', name: '全部', expression: 'true' }] });
  for (const [section, list, deleted, entry] of [
    ['labels', 'label/bug', 'label:development', 'ラベルを削除'],
    ['views', 'view/all', 'view:all', 'ビューを削除'],
  ] as const) {
    await show(`${list}/session/cart`);
    if ((await row(section).getAttribute('aria-expanded')) === 'false') await row(section).press('ArrowRight');
    await row(deleted).click({ button: 'right' });
    await menuItem(entry).click();
    await isAll();
  }
});

test("only the workspace's own skills can be deleted, and not if a project's skill replaces them", async () => {
  // This folder has the same name as a skill of the workspace. In the list, the project's skill
  // then takes the place of the other one.
  const projectSkill = join(sample.project, '.agents/skills/review');
  mkdirSync(projectSkill, { recursive: true });
  writeFileSync(join(projectSkill, 'SKILL.md'), skillFile('Of the project'));
  sample.write('skills/spare/SKILL.md', skillFile('Spare'));
  await row('skills').click();

  await navigator().getByText('Of the project').click({ button: 'right' });
  await expect
    .poll(() => page.getByRole('menuitem').allTextContents())
    .toEqual(['新しいウィンドウで開く', 'Finderで表示']);
  await escapeFrom(page, 'menu');
  // Opens the skill first, so that its own page is shown when it is deleted. The address must then
  // change to another skill.
  await navigator().getByText('Spare').click();
  await navigator().getByText('Spare').click({ button: 'right' });
  await menuItem('スキルを削除').click();
  await page.getByText('Deleted skill: spare').waitFor();
  await navigator().getByText('Spare').waitFor({ state: 'detached' });
  await expect.poll(() => routeOf(page)).toMatch(/^skills\/skill\/(?!spare)/);
  // Only the folder of the deleted skill is gone. The workspace's skill that the project replaces
  // is still there.
  expect(['spare', 'review'].map((slug) => existsSync(inWorkspace(`skills/${slug}`)))).toEqual([false, true]);
});

test('the release notes are marked until they have been opened', async () => {
  const mark = row('whats-new').getByRole('img', { name: '未読' });
  await mark.waitFor();
  await row('whats-new').click();
  await page.getByRole('dialog').getByRole('heading').first().waitFor({ state: 'attached' });
  // After a reload, the mark can stay away only if the page has remembered the opening.
  await page.reload();
  await started(page);
  // `count` does not wait, so a mark that is merely late would look like none. Asking for the
  // version first gives the page time to draw it.
  await page.evaluate(() => window.appBridge.getLatestReleaseVersion());
  expect(await mark.count()).toBe(0);
});
