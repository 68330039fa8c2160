/*
 * Shows the same sessions in two windows of one application, and checks that both agree while a
 * turn runs, after it, and after a reload. The first window sends most messages, while the second
 * opens a session in the middle of a turn or reloads. It must then combine what is already there
 * with what still arrives. Both windows stay open for the whole run, and the last test deletes the
 * session answer, so tests that need this session have to come before it.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningSample, startSample } from './sample-home.ts';
import { composer, escapeFrom, go, row, send, started, storedSession } from './window-driver.ts';

let sample: RunningSample;
let first: Page;
let second: Page;

const SLOW = '!slow One two three four five six seven eight nine ten eleven twelve thirteen fourteen';
/** The answer to this message continues until something interrupts it. */
const ENDLESS = 'Count on from fourteen';
/**
 * The ids are also the names of the sessions, which open looks for at the top of the page. The
 * first five belong to the rows of the test table.
 */
const IDS = ['answer', 'tool', 'stop', 'redirect', 'cut', 'asks', 'behind'];

beforeAll(async () => {
  const history = [
    { id: 'm1', type: 'user', content: 'Earlier question', timestamp: 1 },
    { id: 'm2', type: 'assistant', content: 'Earlier answer', timestamp: 2 },
  ] as const;
  sample = await startSample({
    withSessions: false,
    prepare: ({ addSession }) =>
      Promise.all(IDS.map((id) => addSession({ id, name: id, permissionMode: 'ask', messages: [...history] }))),
  });
  // The lookahead excludes a text that starts with the endless question but contains !say further
  // on. Otherwise the turn that was redirected could get the endless reply again. The reply takes
  // about 250 seconds: 1000 pieces, 250 ms apart.
  sample.provider.use({
    when: /^Count on(?![^]*!say)/,
    reply: { text: 'One more. '.repeat(1000), pieces: 1000, delayMs: 250 },
  });
  first = await started(await sample.application.onlyPage());
  second = await started(await sample.application.newPage(() => first.keyboard.press('Control+Shift+N')));
});

afterAll(() => sample.stop());

const shown = (page: Page) => page.locator('main').innerText();
/**
 * Leaves out the rest of the window, which may differ between the two windows.
 */
const conversation = (page: Page) => page.locator('[data-conversation]').innerText();
const sees = (page: Page, text: string | RegExp) => expect.poll(() => shown(page)).toMatch(text);
/** Waits for the first words of the answer. They come after the question, which contains the same words. */
const seesAnswerBegin = (page: Page) => sees(page, /fourteen[\s\d]+One/);

async function open(page: Page, id: string): Promise<void> {
  await go(page, `allSessions/session/${id}`);
  // All sessions begin with the same history, so only the name shows that the page has left the
  // previous session.
  await sees(page, new RegExp(`^\\s*${id}[^]*Earlier answer`));
}

// Each row holds the session, the message, what the first window does during the turn, and the
// text that it must show in the end.
test.each<[string, string, (page: Page) => Promise<unknown>, RegExp]>([
  ['answer', SLOW, async () => {}, /fourteen[\s\d]+One two .* fourteen/],
  ['tool', '!tool Bash {"command": "sleep 1; echo from-the-tool"}', async () => {}, /The tool said/],
  [
    'stop',
    ENDLESS,
    // Stopping needs two quick presses. Repeats them, because on a busy machine the pause between two may be too long.
    (page) => expect.poll(() => page.keyboard.press('Escape').then(() => shown(page))).toMatch('Response interrupted'),
    /fourteen[\s\d]+One[^]*Response interrupted/,
  ],
  ['redirect', ENDLESS, (page) => send(page, '!say Turned'), /fourteen[\s\d]+One[^]*!say Turned\s+Turned/],
  ['cut', '!cut', async () => {}, /!cut\s+\S/],
])('live equals reloaded: %s', async (id, message, meanwhile, outcome) => {
  // The sessions start in the mode ask, in which the command would wait for a permission.
  if (id === 'tool') await go(first, `action/set-mode/${id}?mode=allow-all`);
  await open(first, id);
  await send(first, message);
  if (message.endsWith('fourteen')) await seesAnswerBegin(first);
  // For the long answers, the second window opens the session after the first words have come. It
  // has to load these and receive the rest live.
  await open(second, id);
  if (message.endsWith('fourteen')) await seesAnswerBegin(second);
  await meanwhile(first);
  await sees(first, outcome);
  await expect.poll(() => storedSession(first, id)).toMatchObject({ isProcessing: false });

  // Equal texts become one entry of the set, so a length of 1 means that both windows show the
  // same. The first call compares two live windows, the second a live one with a reloaded one.
  const agree = () =>
    expect.poll(async () => new Set(await Promise.all([first, second].map(conversation)))).toHaveLength(1);
  await agree();
  await second.reload();
  await started(second);
  await agree();
});

test('sending a draft removes it from the other window, and only the window with the focus marks the answer as read', async () => {
  const storedDraft = () => first.evaluate(() => window.appBridge.getDraft('answer'));
  await open(first, 'answer');
  await composer(first).fill('!say Only once');
  // The second window can only show the draft after a reload if it has been stored by then.
  await expect.poll(storedDraft).toBe('!say Only once');
  await second.reload(); // Reloading gives this window the focus.
  await open(await started(second), 'answer');
  expect(await composer(second).textContent()).toBe('!say Only once');

  await open(second, 'tool');
  // The first window leaves the session and comes back, and the draft must still be there for
  // Enter to send it.
  await open(first, 'stop');
  await open(first, 'answer');
  await composer(first).press('Enter');
  // The first window shows the answer, but the second has the focus, so the answer stays unread
  // until the second opens the session.
  await expect.poll(() => storedSession(first, 'answer')).toMatchObject({ isProcessing: false, hasUnread: true });
  expect(await storedDraft()).toBeNull();
  await open(second, 'answer');
  expect(await composer(second).textContent()).toBe('');
  await expect.poll(() => storedSession(first, 'answer')).toMatchObject({ hasUnread: false });
  await row(first, 'answer').getByText('新着').waitFor({ state: 'detached' });
});

test('a question shows in both windows, also after a reload, and disappears from both when it is settled', async () => {
  const question = (page: Page) => page.locator('[data-slot="request"]');
  // The file name differs for each question, so the wait cannot be satisfied by an earlier one.
  const ask = async (file: string) => {
    await send(first, `!tool Bash {"command": "touch ${sample.project}/${file}"}`);
    for (const page of [first, second]) await question(page).filter({ hasText: file }).waitFor();
  };
  const isOver = () => Promise.all([first, second].map((page) => question(page).waitFor({ state: 'detached' })));
  for (const page of [first, second]) await open(page, 'asks');

  await ask('answered');
  await second.reload();
  await question(second).getByRole('button', { name: '拒否' }).click();
  await isOver();
  await expect.poll(() => storedSession(first, 'asks')).toMatchObject({ isProcessing: false });

  await ask('overtaken');
  // Here nobody answers the question. A new message takes its place, and that must remove it from
  // both windows too.
  await first.evaluate(() => window.appBridge.sendMessage('asks', '!hang'));
  await isOver();
  await first.evaluate(() => window.appBridge.cancelProcessing('asks'));
});

test('a command in the background has a badge in both windows until it ends, and its output can be read', async () => {
  const badge = (page: Page) => page.locator('main button', { hasText: 'シェル' });
  const marker = join(sample.project, 'over');
  // The command runs until the test creates the marker file, so its end does not depend on timing.
  const command = `echo began; until [ -e ${marker} ]; do sleep 0.1; done; echo ended`;
  await go(first, 'action/set-mode/behind?mode=allow-all');
  for (const page of [first, second]) await open(page, 'behind');
  await send(first, `!tool Bash ${JSON.stringify({ command, run_in_background: true })}`);
  for (const page of [first, second]) await badge(page).waitFor();
  // The turn is over while the command still runs, so the badge has to outlast the turn.
  await expect.poll(() => storedSession(first, 'behind')).toMatchObject({ isProcessing: false });
  await second.reload();
  await badge(second).click();
  await second.getByRole('menuitem').first().click();
  // The command line also contains the word began, and exact limits the match to the output.
  await second.getByRole('dialog').getByText('began', { exact: true }).waitFor();
  await escapeFrom(second, 'dialog');

  writeFileSync(marker, '');
  for (const page of [first, second]) await badge(page).waitFor({ state: 'detached' });
  const { messages = [] } = (await first.evaluate(() => window.appBridge.getSessionMessages('behind'))) ?? {};
  expect(messages).toContainEqual(expect.objectContaining({ toolResult: 'began\nended\n' }));
});

test('two windows show the same names, modes, flags, new sessions and deletions; neither shows a hidden session', async () => {
  await open(second, 'answer');
  await go(first, 'action/rename-session/answer?name=Renamed');
  await go(first, 'action/set-mode/answer?mode=safe');
  await sees(second, /Renamed[^]*Explore/);

  await go(second, 'flagged');
  await go(first, 'action/flag-session/answer');
  await sees(second, 'Renamed');
  await go(second, 'allSessions/session/answer');

  // Both sessions get the same name, so only their ids tell them apart.
  const [hidden = '', visible = ''] = await first.evaluate(async () => {
    const ids = [];
    for (const options of [{ hidden: true }, {}]) {
      const { id } = await window.appBridge.createSession('sample', options);
      await window.appBridge.sessionCommand(id, { type: 'rename', name: 'From elsewhere' });
      ids.push(id);
    }
    return ids;
  });
  await go(first, 'action/delete-session/answer');
  for (const page of [first, second]) {
    // The hidden session was created first. Once the row of the later one is there, a missing row
    // for the hidden one is no longer a matter of time.
    await row(page, visible).waitFor();
    await row(page, 'answer').waitFor({ state: 'detached' });
    expect(await row(page, hidden).count()).toBe(0);
  }
  await expect.poll(() => shown(second)).not.toMatch('Renamed');
});
