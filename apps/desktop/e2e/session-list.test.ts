/*
 * Drives the session list through the application's window and compares what it shows with what is
 * saved in the workspace. `beforeAll` fills a sample home with 46 sessions, s0 to s45, and the
 * helpers below it turn rows into strings such as 's1 s2', which the tests compare. Order matters,
 * because the window, the workspace and `page` are shared: the edits of s3 and s5 decide which
 * session a later view finds, and the last test expects what the second-window test did to s5.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { StoredSession } from '@zorva-agent/core';
import { getDefaultLabelConfig } from '@zorva-agent/shared/labels';
import { loadSession } from '@zorva-agent/shared/sessions';
import { getDefaultStatusConfig } from '@zorva-agent/shared/statuses';
import { subDays } from 'date-fns';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openRoute } from './running-application.ts';
import { startSample, type RunningSample } from './sample-home.ts';
import { composer, escapeFrom, go, routeOf, settled, started, untilClosed } from './window-driver.ts';

// All tests share one window. They change different sessions, and the first tests change none.

const SPECIAL: Record<number, Partial<StoredSession>> = {
  1: { isFlagged: true, labels: ['bug'], sessionStatus: 'done' },
  2: { labels: ['code', 'ghost'], hasUnread: true },
  3: { labels: ['project::A-1', 'project::A-2', 'priority::high', 'due::2026-01-30T10:30'] },
  4: { isFlagged: true, sessionStatus: 'gone' },
  30: { name: 'Quarterly roadmap' },
  45: { isArchived: true, isFlagged: true, labels: ['bug'] },
};
/**
 * The answers in these sessions; the others answer 'Hi'. The search test relies on them: Japanese
 * text without spaces, quotes with a backslash, a word that occurs twice in one message, and the
 * same word in an archived session.
 */
const ANSWERS: Record<number, string> = {
  31: '請求書を送りました',
  32: 'He said "stop" at C:\\temp',
  33: 'It is time, high time',
  45: 'A waste of time',
};
const labelConfig = getDefaultLabelConfig();
// Adds a label with a date as its value, for the entry 'due::…' of s3. The test of edited files
// writes this changed object once more, with one name replaced.
labelConfig.labels.push({ id: 'due', name: 'Due', valueType: 'date' });

/**
 * A time zone in which it is about noon now. In another one, midnight could pass during the test, and the sessions of
 * today would become those of yesterday.
 */
const hoursPastNoon = new Date().getUTCHours() - 12;
/**
 * The sign in these zone names is reversed: Etc/GMT+3 is three hours behind UTC. At 15:00 UTC the
 * difference is 3, and Etc/GMT+3 makes it 12:00. At 5:00 UTC it is -7, and Etc/GMT-7 makes it
 * 12:00 too. A negative number brings its own sign, so only the others get a plus.
 */
const TZ = `Etc/GMT${hoursPastNoon < 0 ? '' : '+'}${hoursPastNoon}`;

let sample: RunningSample;
/**
 * The last test assigns the new window after the restart. The helpers read this variable at each
 * call, even in the default value of `on`, so they follow it.
 */
let page: Page;

beforeAll(async () => {
  sample = await startSample({
    withSessions: false,
    env: { TZ, TOLVAN_VIEWER_URL: 'http://127.0.0.1:1' }, // No server listens at this address.
    async prepare({ addSession, write }) {
      write('labels/config.json', labelConfig);
      write('statuses/config.json', getDefaultStatusConfig());
      const now = Date.now();
      // Eight sessions share a day: s0 to s7 are from today, s8 to s15 from yesterday, s16 to s23
      // from the day before. Subtracting the number, in milliseconds, gives each session its own
      // time, with s0 as the latest. The entry of SPECIAL is spread last, so that it can replace a
      // default, such as the name of s30.
      for (let number = 0; number <= 45; number++) {
        await addSession({
          id: `s${number}`,
          name: `Session ${number}`,
          permissionMode: 'ask',
          lastMessageAt: subDays(now, Math.floor(number / 8)).getTime() - number,
          messages: [
            { id: 'question', type: 'user', content: 'Hello', timestamp: 1 },
            { id: 'answer', type: 'assistant', content: ANSWERS[number] ?? 'Hi', timestamp: 2 },
          ],
          ...SPECIAL[number],
        });
      }
    },
  });
  page = await sample.application.onlyPage();
  await page.setViewportSize({ width: 1300, height: 800 });
});
afterAll(() => sample.stop());

const row = (id: string, on = page) => on.locator(`[data-session-id="${id}"]`);
const sidebar = (id: string) => page.locator(`[data-row-id="nav:${id}"]`);
const item = (name: string | RegExp) => page.locator('[role^=menuitem]').filter({ hasText: name });
/**
 * Returns the ids in the order of the page, joined by spaces, so that one comparison checks both
 * the members and their order. Without a match, the result is the empty string.
 */
const idsOf = (selector: string) =>
  page.locator(selector).evaluateAll((rows) => rows.map(({ id }) => id.replace('item-', '')).join(' '));
const listed = () => idsOf('[aria-label=Sessions] [aria-selected]');
const selected = () => idsOf('[aria-label=Sessions] [aria-selected=true]');
const focused = () => idsOf('[role=gridcell]:focus');
const rowCount = () => page.locator('[data-session-id]').count();
/**
 * Reads the session from the workspace folder and not from the window, so it shows whether a
 * change was saved. For a deleted session the tests expect null.
 */
const stored = (id: string) => loadSession(sample.workspace.rootPath, id);
const press = (id: string, options = {}) =>
  page.locator(`#item-${id}`).click({ position: { x: 60, y: 18 }, ...options });
const openMenu = (id: string) => press(id, { button: 'right' });

/**
 * Waits for at least one row, so it suits only routes that list a session. Tests that begin with
 * an empty list call `openRoute` themselves.
 */
async function show(route: string): Promise<void> {
  await openRoute(page, route);
  await started(page);
  await page.locator('[data-session-id]').first().waitFor();
}

async function pressKeys(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test('sessions are grouped by day, loaded in groups of twenty, and can be selected by keyboard', async () => {
  await show('allSessions/session/s0');
  expect(await rowCount()).toBe(20);
  expect(await page.locator('[aria-label=Sessions] [role=rowheader]').allTextContents()).toEqual([
    '今日',
    '昨日',
    expect.stringMatching(/^[A-Z][a-z]{2} \d+$/),
  ]);
  // The plain ArrowDown moves from the open s0 to s1, and the two with Shift extend the selection
  // from there to s3.
  await pressKeys('ControlOrMeta+2', 'ArrowDown', 'Shift+ArrowDown', 'Shift+ArrowDown');
  await expect.poll(selected).toBe('s1 s2 s3');
  // Selecting all covers only the rows loaded so far, 20 of 45. Escape then leaves just the open
  // session selected.
  await pressKeys('ControlOrMeta+a');
  await page.getByRole('heading', { name: '20件のセッションを選択中' }).waitFor();
  await pressKeys('Escape');
  await expect.poll(selected).toBe('s0');
  // Above the first row, ArrowUp wraps around to the last loaded one, s19. This loads the next
  // group, so 20 rows become 40, while selection and focus have to stay on s19. End brings the
  // remaining 5; the archived s45 is not in this list.
  await pressKeys('ArrowUp');
  await expect.poll(rowCount).toBe(40);
  expect([await selected(), await focused()]).toEqual(['s19', 's19']);
  await pressKeys('End');
  await expect.poll(rowCount).toBe(45);
  await pressKeys('Enter');
  await composer(page).and(page.locator(':focus')).waitFor();
});

test('a session that a link opens is visible and marked, even far down in the list', async () => {
  await show('allSessions/session/s44');
  await expect.poll(selected).toBe('s44');
  await expect.poll(async () => (await row('s44').boundingBox())?.y).toBeLessThan(800);
  // Only the rows closest to the session are rendered. Rendering the others later does not move the visible ones.
  expect(await rowCount()).toBe(41);
  // Records the position of s25 in 20 successive frames while the remaining rows are added. A
  // spread of less than one pixel means that it did not jump. The count of 45 confirms afterwards
  // that rows were in fact added.
  const places = await row('s25').evaluate(async (element) => {
    element.scrollIntoView();
    const tops = [];
    for (let frame = 0; frame < 20; frame++) {
      tops.push(element.getBoundingClientRect().top);
      await new Promise(requestAnimationFrame);
    }
    return tops;
  });
  expect(Math.max(...places) - Math.min(...places)).toBeLessThan(1);
  await expect.poll(rowCount).toBe(45);
  // The opposite direction: s1 is far above the visible part, so a positive top edge shows that
  // the list has scrolled up to it.
  await go(page, 'allSessions/session/s1');
  await expect.poll(selected).toBe('s1');
  await expect.poll(async () => (await row('s1').boundingBox())?.y).toBeGreaterThan(0);
});

test('each filter lists what the sidebar counts, and chips narrow it', async () => {
  await show('allSessions/session/s0');
  await sidebar('labels').press('ArrowRight');
  // s1 has the label bug and s2 the label code, yet both are expected under development, so a
  // label also lists the sessions of labels below it. s45 is flagged and has bug too, but as an
  // archived session it may appear only under archived.
  for (const [id, ids] of [
    ['flagged', 's1 s4'],
    ['archived', 's45'],
    ['state:done', 's1'],
    ['label:development', 's1 s2'],
  ] as const) {
    await sidebar(id).click({ position: { x: 80, y: 10 } });
    await expect.poll(listed).toBe(ids);
    expect(await sidebar(id).locator('[data-count]').textContent()).toBe(`${ids.split(' ').length}`);
  }
  await press('s1');
  await press('s2', { modifiers: ['ControlOrMeta'] });
  await page.getByRole('button', { name: 'チャットをフィルター' }).click();
  await page.keyboard.insertText('完了');
  await pressKeys('Enter');
  await expect.poll(listed).toBe('s1');
  // Both sessions were selected. The filter hides s2, so only s1 is still selected.
  expect(await page.getByText('件のセッションを選択中').count()).toBe(0);
  // Turns the condition of the chip round. The last label of the loop lists s1 and s2, and only s1
  // is done, so excluding that status leaves s2.
  await item('完了').hover();
  await item('除外').click();
  await expect.poll(listed).toBe('s2');
});

test('a list without sessions says that its label is gone or that a filter hides them, and leads back to them', async () => {
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // `show` would time out here, because it waits for a row and no session has this label.
  await openRoute(page, 'label/gone');
  await button('すべてのセッションを表示').click();
  await expect.poll(listed).toMatch(/^s0 /);
  await button('チャットをフィルター').click();
  await page.keyboard.insertText('キャンセル');
  await pressKeys('Enter');
  await expect.poll(listed).toBe('');
  await escapeFrom(page, 'menu');
  await button('フィルターをクリア').click();
  await expect.poll(listed).toMatch(/^s0 /);
});

test('the search finds titles and messages, and nothing else', async () => {
  await show('allSessions/session/s0');
  await pressKeys('ControlOrMeta+f');
  const field = page.getByPlaceholder('タイトルと本文を検索...');
  // The quotes and the backslash have to be taken literally. 'content' is a property name of the
  // messages but occurs in no title or text, so searching the raw data would wrongly find it.
  // 'time' must also find the archived s45.
  for (const [query, ids] of [
    ['roadmap', 's30'],
    ['請求', 's31'],
    ['"stop" at C:\\t', 's32'],
    ['content', ''],
    ['time', 's33 s45'],
  ] as const) {
    await field.fill(query);
    // Waits for the number of results, so that the list can be read once without polling.
    // Splitting the empty string gives [''], and `filter(Boolean)` drops that entry, so the
    // expected number is 0 and not 1.
    await page.getByText(`${ids.split(' ').filter(Boolean).length} 件`, { exact: true }).waitFor();
    expect(await listed()).toBe(ids);
  }
  expect(await page.locator('[data-slot=match-count]').count()).toBe(2);
  // While an input method is composing text, the arrow keys belong to its candidates. The list
  // must ignore this one, so nothing is selected yet.
  await field.dispatchEvent('keydown', { key: 'ArrowDown', isComposing: true });
  expect(await selected()).toBe('');
  await pressKeys('ArrowDown');
  await expect.poll(selected).toBe('s33');
  await pressKeys('ArrowDown');
  await expect.poll(selected).toBe('s45');
  await pressKeys('Tab', 'Enter'); // The focus is still in the search field, and its close button is the next control.
  await field.waitFor({ state: 'detached' });
});

// The search fails, because such a long query does not fit on the command line of the search program. On macOS it does
// fit, so the test is skipped there.
test.skipIf(process.platform === 'darwin')('failures of sharing and of searching are reported', async () => {
  await show('allSessions/session/s0');
  await openMenu('s0');
  // Sharing fails because no server answers at the viewer address set in `beforeAll`.
  await item('共有').click();
  await page.getByText('共有できなかったよ').waitFor();
  await untilClosed(page, 'menu');
  await settled(page);
  // Runs inside the page, so it can use nothing from this module. It looks up the topmost element
  // at the centre of the button; if the failure message covered the button, that would be another
  // element and the result false.
  const isReachable = (button: Element) => {
    const { x, y, width, height } = button.getBoundingClientRect();
    return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  expect(await page.getByRole('button', { name: '共有', exact: true }).evaluate(isReachable)).toBe(true);

  await pressKeys('ControlOrMeta+f');
  // The query is 'roadmap' followed by spaces, 140,000 characters in all. Only the search of the
  // messages fails; the titles are still searched, so s30 has to stay in the list.
  await page.getByPlaceholder('タイトルと本文を検索...').fill('roadmap'.padEnd(140_000));
  await page.getByText('本文の検索に失敗しました').waitFor();
  expect(await listed()).toBe('s30');
});

test('a session that is the only selected one is opened', async () => {
  // A click with Shift selects the range from the open session to the clicked one. Here, the open session is archived
  // and not in the list, so only the clicked one is selected.
  await show('allSessions/session/s45');
  await press('s1', { modifiers: ['Shift'] });
  await expect.poll(() => routeOf(page)).toBe('allSessions/session/s1');
});

test('opening the editor of a label value changes nothing, and an edit changes only that entry', async () => {
  await show('allSessions/session/s3');
  const chip = (text: string) => row('s3').locator('[role=button]', { hasText: text });
  const field = page.getByRole('dialog').locator('input');
  // Waits until the editor is gone. `field` matches the input of whichever dialog is open, so
  // without the wait the next step could type into the one that is closing.
  const leave = async (how: () => Promise<unknown>) => {
    await how();
    await field.waitFor({ state: 'detached' });
  };
  // Opens three editors and leaves them by a click elsewhere, without typing. The entry of Due
  // includes a time, 10:30, which would be lost if leaving the editor saved just the day. The
  // labels are checked after the next edits.
  for (const text of ['A-1', 'high', 'Due']) {
    await chip(text).click();
    await field.focus();
    await leave(() => page.getByText('今日', { exact: true }).click());
  }
  await chip('A-1').click();
  await field.fill('never');
  await leave(() => pressKeys('Escape'));
  await chip('A-2').click();
  await field.fill(' B-7 ');
  // An Enter that only confirms a composition must not close the editor, or the real Enter after
  // it would find no field. The spaces around B-7 are cut off on saving. The session has two
  // project entries, and A-1 has to survive the edit of A-2.
  await field.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  await leave(() => field.press('Enter'));
  const others = ['project::A-1', 'project::B-7', 'priority::high'];
  await expect.poll(() => stored('s3')?.labels).toEqual([...others, 'due::2026-01-30T10:30']);

  await chip('Due').click();
  // Text that is not a date leaves the editor open, which the next `fill` needs. The valid date is
  // then saved by a click elsewhere, without Enter, in the form 2031-03-03.
  await field.fill('no such day');
  await field.press('Enter');
  await field.fill('March 3, 2031');
  await leave(() => page.getByText('今日', { exact: true }).click());
  await expect.poll(() => stored('s3')?.labels).toEqual([...others, 'due::2031-03-03']);
});

test('changes in the menu of a row are shown in a second window', async () => {
  await show('allSessions/session/s0');
  await openMenu('s5');
  const second = await sample.application.newPage(() => item('新しいウィンドウで開く').click());
  await started(second);
  const address = new URL(second.url());
  // Loaded again without these parameters, the second window shows the list, where the changes to
  // s5 and s6 can be observed.
  for (const name of ['focused', 'sessionId', 'route']) address.searchParams.delete(name);
  await second.goto(address.href);

  await row('s5').getByRole('button', { name: 'Change todo state' }).click();
  await page.getByPlaceholder('Filter statuses...').fill('チェ');
  await pressKeys('Enter');
  await openMenu('s5');
  await item('ラベル').click();
  await item('Project').waitFor();
  // Clicks both items without a pause, so that the second change happens before the first one is confirmed.
  await item(/Priority|Project/).evaluateAll((items) => items.forEach((each) => (each as HTMLElement).click()));
  await escapeFrom(page, 'menu');
  await row('s5').hover();
  await row('s5').getByRole('button', { name: 'その他の操作' }).click();
  await item('名前を変更').click();
  await page.getByPlaceholder('セッション名を入力...').fill(' Plan ');
  await pressKeys('Enter');
  await openMenu('s5');
  await item('フラグを付ける').click();
  // The flag is the last change to s5. Once its icon is in the second window, the name and the
  // labels must be there as well, so they are read without polling.
  await row('s5', second).getByRole('img', { name: 'フラグ付き' }).waitFor();
  expect(await row('s5', second).textContent()).toMatch(/Plan.*Priority.*Project/);

  await openMenu('s6');
  await item('アーカイブ').click();
  await row('s6', second).waitFor({ state: 'detached' });
  await page.getByRole('listitem').filter({ hasText: 'アーカイブしたよ' }).getByText('元に戻す').click();
  await row('s6', second).waitFor();
  await openMenu('s6');
  await item('削除').click();
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await row('s6', second).waitFor({ state: 'detached' });
  await second.close();
});

test('several selected sessions are changed together, and deleted after one question', async () => {
  await show('allSessions/session/s8');
  await press('s9', { modifiers: ['Shift'] });
  // s8 and s9 are selected so far. The right click on s10 adds it to them, which is why the
  // messages below speak of three sessions.
  await openMenu('s10');
  await item('すべてにフラグ').click();
  await page.getByText('3件のセッションにフラグを付けました').waitFor();
  await page.getByRole('button', { name: 'ステータス変更' }).click();
  await item('あとでやる').click();
  await expect.poll(() => stored('s10')).toMatchObject({ isFlagged: true, sessionStatus: 'backlog' });

  const answer = async (name: string) => {
    await openMenu('s9');
    await item('削除').click();
    await page
      .getByRole('alertdialog', { name: '3件のセッションを削除しますか？' })
      .getByRole('button', { name })
      .click();
  };
  await answer('キャンセル');
  expect(await selected()).toBe('s8 s9 s10');
  await answer('削除');
  await page.getByText('3件のセッションを削除しました').waitFor();
  expect(['s8', 's9', 's10'].map(stored)).toEqual([null, null, null]);

  // The open session, s16, is not among the selected ones. After those have been archived, it is selected again.
  await press('s16');
  // The last click takes s16 out of the selection again, which leaves s17 and s18.
  for (const id of ['s17', 's18', 's16']) await press(id, { modifiers: ['ControlOrMeta'] });
  await openMenu('s17');
  await item('アーカイブ').click();
  await row('s18').waitFor({ state: 'detached' });
  await expect.poll(selected).toBe('s16');
});

test('selection, focus and an open menu stay with their session while another one starts to work', async () => {
  // `void` discards the promise, so that `evaluate` returns at once and does not wait for a turn
  // that hangs.
  const start = (id: string) => page.evaluate(`void appBridge.sendMessage('${id}', '!hang')`);
  await show('allSessions/session/s11');
  await press('s11');
  await start('s12');
  await expect.poll(listed).toMatch(/^s12 /);
  expect([await selected(), await focused()]).toEqual(['s11', 's11']);
  // s12 has moved to the top, so the row below s11 is now s13.
  await pressKeys('ArrowDown');
  await expect.poll(selected).toBe('s13');

  await openMenu('s14');
  await start('s14');
  await expect.poll(listed).toMatch(/^s14 /);
  await item('ラベル').click();
  await item('Content').click();
  await item('Design').click();
  await escapeFrom(page, 'menu');
  // Only design is stored, although Content was clicked before it. Deleting the label content
  // removes design too, so s14 ends up without labels.
  await expect.poll(() => stored('s14')?.labels).toEqual(['design']);

  // Deleting a label also removes it from a session whose turn is running.
  expect(await page.evaluate(`appBridge.deleteLabel('sample', 'content')`)).toEqual({ stripped: 1 });
  await row('s14').getByRole('status').waitFor();
  // Ends both turns, so that they do not run on into the next tests. The labels are read once
  // more, because the end of the turn must not bring the deleted one back.
  await page.evaluate(`Promise.all(['s12', 's14'].map((id) => appBridge.cancelProcessing(id)))`);
  await expect.poll(() => stored('s14')?.labels).toEqual([]);
});

test('edited files take effect at once, and a damaged one is not overwritten', async () => {
  await openRoute(page, 'view/mine');
  await page.getByText('まだセッションがないよ').waitFor();
  const views = [
    { id: 'broken', name: 'Broken', expression: 'hasUnread ==' },
    { id: 'nameless' },
    { id: 'mine', name: 'Mine', expression: 'contains(labels, "project") and sessionStatus == "todo"' },
  ];
  // The incomplete expression and the entry without a name must not keep the third view from
  // working. s3 and s5 both have a project label, but s5 was given another status in the second
  // window's test, so only s3 matches.
  sample.write('views.json', { version: 1, views });
  await expect.poll(listed).toBe('s3');
  sample.write('labels/config.json', JSON.stringify(labelConfig).replace('"Project"', '"Client"'));
  await expect.poll(() => row('s3').textContent()).toContain('Client');
  sample.write('statuses/config.json', JSON.stringify(getDefaultStatusConfig()).replace('やること', 'つぎ'));
  await expect.poll(() => sidebar('state:todo').textContent()).toContain('つぎ');

  for (const [file, request] of [
    ['views.json', `saveViews('sample', [])`],
    ['labels/config.json', `deleteLabel('sample', 'priority')`],
    ['statuses/config.json', `reorderStatuses('sample', ['done'])`],
  ] as const) {
    // Cuts the JSON off in the middle. A request that would change the file has to fail and name
    // it, and the text on the disk has to stay the same, because saving over it would lose what
    // the file still contains.
    sample.write(file, '{ "half');
    await expect(page.evaluate(`appBridge.${request}`)).rejects.toThrow(`${file} が壊れています`);
    expect(readFileSync(join(sample.workspace.rootPath, file), 'utf8')).toBe('{ "half');
  }
});

test('the changes are kept after a restart', async () => {
  await sample.restart();
  page = await sample.application.onlyPage();
  await show('state/needs-review');
  expect(await listed()).toBe('s5');
  // The test before this one wrote damaged label and status files, and no later step here replaces
  // them. The row is still expected to say Project, not the Client of the earlier edit.
  expect(await row('s5').textContent()).toMatch(/Plan.*Priority.*Project/);
  expect(stored('s5')).toMatchObject({ name: 'Plan', isFlagged: true });
  expect(stored('s14')?.labels).toEqual([]);
});
