/*
 * Drives one application window and checks what it renders for agent turns, special blocks and
 * hostile or malformed content. The window is opened once on a sample home with four sessions, and
 * a scripted provider picks its reply by matching the user's text. The tests share the window and
 * the question counter, so they run in order; the export test opens no session and goes on in the
 * one the block test left open. Most answers come from answerWith, which returns the finished
 * card, and expectOverlay then opens and closes a dialog from a row or link.
 */
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openSession, storedMessages } from './conversation-helpers.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { escapeFrom, send } from './window-driver.ts';

// Tests how the window shows an agent's work and answers. The agent runs on the real runtime.

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample({
    withSessions: false,
    async prepare({ addSession, project }) {
      // No test answers a permission prompt, so the scripted tools need a mode in which they run
      // unasked.
      for (const id of ['work', 'blocks', 'hostile']) {
        await addSession({ id, name: id, permissionMode: 'allow-all', workingDirectory: project });
      }
      // Other Edit calls pass strings for file_path and old_string; here they are an object and a
      // number, and new_string is absent.
      const toolInput = { description: { a: 1 }, file_path: { b: 2 }, old_string: 5 };
      // The first answer nests 3000 block quotes around one word. The second has 5000 opening and
      // then 5000 closing emphasis marks, which is costly for a Markdown parser. The last message
      // shows whether the window got past both.
      const messages = storedMessages(
        { type: 'tool', content: '', toolName: 'Edit', toolInput, toolResult: 'Refused', isError: true },
        { type: 'assistant', content: `${'>'.repeat(3000)} deep` },
        { type: 'assistant', content: `${'*a '.repeat(5000)}${'b* '.repeat(5000)}` },
        { type: 'user', content: 'Still here' },
      );
      await addSession({ id: 'odd', name: 'odd', messages });
    },
  });
  page = await sample.application.onlyPage();
  await page.setViewportSize({ width: 1300, height: 900 });
});
afterAll(() => sample.stop());

/**
 * A function, because page is still undefined when the module loads and is set only in beforeAll.
 */
const overlay = () => page.getByRole('dialog');
/**
 * Strings go in unchanged, so a test can also write a body that is not valid JSON; other values
 * are serialized.
 */
const fence = (language: string, body: unknown) =>
  `\`\`\`${language}\n${typeof body === 'string' ? body : JSON.stringify(body)}\n\`\`\``;

/**
 * The dialog must be left again before returning, or it would still be open when the caller clicks
 * the next opener. Since first() is used, text that occurs several times in the dialog does not
 * break Playwright's rule of one match.
 */
async function expectOverlay(opener: Locator, text: string | RegExp): Promise<void> {
  await opener.click();
  await overlay().getByText(text).first().waitFor();
  await escapeFrom(page, 'dialog');
}

/**
 * Never reset between tests, because several answers land in the same session and each needs its
 * own marker.
 */
let questions = 0;

/** Lets the model answer with these paragraphs, and returns the card of the answer. */
async function answerWith(...paragraphs: string[]): Promise<Locator> {
  const question = `Question ${++questions}.`;
  const end = `End of answer ${questions}.`;
  // The full stop keeps the numbers apart: "Question 11." does not end with "Question 1.", and the
  // same holds for the end markers.
  sample.provider.use({
    when: (turn) => turn.userText.endsWith(question),
    reply: { text: [...paragraphs, end].join('\n\n') },
  });
  await send(page, question);
  // The marker is the last paragraph, so a card that contains it has received the paragraphs
  // before it too.
  const card = page.locator('[data-turn] article', { hasText: end });
  await card.waitFor();
  // Waiting for a detached element succeeds at once if none exists, so this comes after the wait
  // for the card. It keeps the next question from being sent into a running turn.
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  return card;
}

test('a turn is shown as one card, and its rows open the matching overlays, even after a reload', async () => {
  const file_path = join(sample.project, 'README.md');
  const todos = [{ content: 'Mend the title', status: 'completed', activeForm: 'Mending' }];
  const agent = { description: 'Look around', subagent_type: 'general-purpose', prompt: 'Helper, list the files' };
  // The prompt of the Agent call contains "Helper, list", so the helper's request gets the first
  // script while the main conversation follows the second.
  sample.provider.use(
    { when: 'Helper, list', reply: [{ tool: { name: 'Bash', input: { command: 'ls src' } } }, { text: 'One file.' }] },
    {
      when: 'Mend it',
      reply: [
        { text: 'I read it first.', tool: { name: 'Read', input: { file_path } } },
        { tool: { name: 'Edit', input: { file_path, old_string: '# Shop', new_string: '# Bazaar' } } },
        { tool: { name: 'Bash', input: { command: 'ls nothing-here' } } },
        { tool: { name: 'TodoWrite', input: { todos } } },
        { tool: { name: 'Agent', input: agent } },
        { text: 'Mended; see [the cart](./src/cart.ts) and [the rest](./missing.ts).' },
      ],
    },
  );
  await openSession(page, 'work');
  await send(page, 'Mend it');
  const card = page.locator('[data-turn^=turn-]');
  await card.locator('article', { hasText: 'Mended' }).waitFor();
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  // The collapsed part of the card is opened first, then the helper's group inside it. The second
  // click has no first(), so the group must hold exactly one collapsed control.
  await card.locator('[aria-expanded=false]').first().click();
  const group = card.getByRole('group', { name: 'Look around' });
  await group.locator('[aria-expanded=false]').click();

  // The first pass looks at the live turn, the second at the same turn after the session is opened
  // again. Nothing is expanded anew, so the rows must still be reachable in the second pass.
  for (const isReloaded of [false, true]) {
    if (isReloaded) await openSession(page, 'work');
    const row = (name: RegExp) => card.getByRole('button', { name }).last();
    await expectOverlay(row(/I read it first/), 'I read it first.');
    await expectOverlay(row(/Read.*README/), '小さなオンラインショップです。');
    await expectOverlay(row(/Edit.*README/), 'Bazaar');
    await expectOverlay(row(/nothing-here/), /No such file/);
    await expectOverlay(group.getByRole('button', { name: /ls src/ }), 'cart.ts');
    await card.getByText('Mend the title', { exact: true }).waitFor();
    // Texts, five tool calls and the helper's work must not be split over several cards, neither
    // live nor after the reload.
    expect(await card.count()).toBe(1);
  }

  // A relative link starts in the session's working folder.
  await expectOverlay(card.getByText('the cart'), /export/);
  // The file does not exist, yet the link must still open an overlay, which then says it was not
  // found.
  await expectOverlay(card.getByText('the rest'), /見つかりません/);
});

/**
 * One empty page without a cross-reference table, so a reader has to find the objects by scanning
 * the text.
 */
const PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 100]>> endobj
trailer <</Root 1 0 R>>`;

const table = {
  columns: [
    { key: 'item', label: 'Item' },
    { key: 'price', label: 'Price', type: 'number' },
  ],
  rows: [{ item: 'りんご', price: 120 }],
};

test('each special block is displayed, and an error in one does not affect the others', async () => {
  const inProject = (name: string) => join(sample.project, name);
  writeFileSync(inProject('page.html'), '<h1>A page</h1>');
  writeFileSync(inProject('paper.pdf'), PDF);
  // The file holds a different item from the inline table, so finding its cell proves that the
  // rows came from src.
  writeFileSync(inProject('rows.json'), JSON.stringify({ ...table, rows: [{ item: 'みかん', price: 80 }] }));
  await openSession(page, 'blocks');

  const good = await answerWith(
    fence('diff', '--- a/x.txt\n+++ b/x.txt\n@@ -1 +1 @@\n-before\n+afterwards'),
    fence('json', { answer: 4711 }),
    fence('datatable', table),
    fence('spreadsheet', { src: inProject('rows.json') }),
    fence('html-preview', { src: inProject('page.html') }),
    fence('pdf-preview', { src: inProject('paper.pdf') }),
    fence('mermaid', 'graph TD\n  Order --> Invoice'),
  );
  for (const text of ['afterwards', '4711', 'Invoice']) await good.getByText(text).first().waitFor();
  for (const name of ['りんご', 'みかん']) await good.getByRole('cell', { name }).waitFor();
  await good.frameLocator('iframe').getByRole('heading', { name: 'A page' }).waitFor();
  await good.locator('canvas').waitFor();

  // These four take a src path, which the last part of the test points at a missing file.
  const withFile = ['datatable', 'spreadsheet', 'html-preview', 'pdf-preview'];
  const languages = ['diff', 'json', 'mermaid', ...withFile];
  // The index ties each error to its block: diff shows broken0, datatable broken3 and pdf-preview
  // broken6.
  const broken = await answerWith(...languages.map((language, index) => fence(language, `{broken${index}`)));
  for (const index of languages.keys()) await broken.getByText(`broken${index}`).waitFor();

  const missing = await answerWith(...withFile.map((language) => fence(language, { src: inProject('missing') })));
  // Exactly four messages are expected, one for each block; polling gives the blocks time to try
  // their files.
  await expect.poll(() => missing.getByText(/見つかりません/).count()).toBe(withFile.length);
});

test('an exported workbook is saved to the download folder', async () => {
  // Restores the browser's own handling of downloads, which the driver has replaced.
  const browser = await page.context().newCDPSession(page);
  await browser.send('Browser.setDownloadBehavior', { behavior: 'default' });
  const card = await answerWith(fence('spreadsheet', { ...table, filename: 'prices.xlsx' }));
  await card.getByRole('table').hover();
  await card.getByRole('button', { name: 'View Fullscreen' }).last().click();
  await page.getByRole('button', { name: 'Export table' }).click();
  await page.getByRole('menuitem', { name: /xlsx/i }).click();

  const file = join(sample.home, 'Downloads', 'prices.xlsx');
  // The browser writes the file on its own time, so the test has to poll for it.
  await expect.poll(() => existsSync(file)).toBe(true);
  await page.keyboard.press('Escape');
  // A workbook is a ZIP archive of mostly XML parts. Searching them all avoids depending on which
  // part holds the cell text.
  const parts = Object.values(unzipSync(readFileSync(file))).map((bytes) => strFromU8(bytes));
  expect(parts.join()).toContain('りんご');
});

test('a malicious answer cannot run scripts, load anything from the web without a click, or replace the page', async () => {
  let connections = 0;
  // Counts bare TCP connections and drops them at once. No TLS handshake can succeed, but even an
  // attempt to load something is counted.
  const stranger = createServer((socket) => {
    connections++;
    socket.destroy();
  }).listen(0, '127.0.0.1');
  await once(stranger, 'listening');
  const address = stranger.address();
  const host = `https://127.0.0.1:${typeof address === 'object' && address?.port}`;
  // Scripts and handlers would set wasRun on the top window, the middle entries would contact the
  // host through different tags and styles, and the rest would navigate.
  const attacks = [
    '<script>top.wasRun = true</script>',
    '<img src="x" onerror="top.wasRun = true">',
    `<img src="${host}/img"><picture><source srcset="${host}/source"><img></picture>`,
    `<link rel="preconnect" href="${host}"><link rel="stylesheet" href="${host}/css">`,
    `<iframe src="${host}/frame"></iframe><video poster="${host}/poster"></video>`,
    `<div style="background: url(${host}/style)">styled</div>`,
    '<meta http-equiv="refresh" content="0; url=index.html">',
    '<a href="javascript:top.wasRun = true">run</a> <a target="_top" href="index.html?workspaceId=x">reload</a>',
  ];
  // The same markup is tried twice: as a file inside the preview frame and directly in the
  // Markdown of the answer.
  writeFileSync(join(sample.project, 'hostile.html'), attacks.join('\n'));
  try {
    await openSession(page, 'hostile');
    // A navigation or reload would discard this property, which makes it a marker for the original
    // page.
    await page.evaluate('window.isSamePage = true');
    const card = await answerWith(
      fence('html-preview', { src: join(sample.project, 'hostile.html') }),
      `![chart](${host}/?secret)`,
      ...attacks,
    );
    const frame = card.frameLocator('iframe');
    for (const link of ['run', 'reload']) await frame.getByText(link, { exact: true }).click();
    await card.getByText('run', { exact: true }).click();
    // A further full turn gives delayed effects time to show and proves that the window still
    // works.
    await answerWith('Nothing has happened.');
    expect(await page.evaluate('[window.isSamePage, window.wasRun]')).toEqual([true, undefined]);
    // Must be checked before the click below, which is meant to connect. That click also shows
    // that the counter works, so the zero means something.
    expect(connections).toBe(0);

    await card
      .getByRole('button', { name: /127\.0\.0\.1/ })
      .first()
      .click();
    await expect.poll(() => connections).toBeGreaterThan(0);
  } finally {
    stranger.close();
  }
});

test('a session with malformed tool calls and texts neither empties nor freezes the window', async () => {
  await openSession(page, 'odd');
  await page.getByText('Still here').waitFor();
  await page.locator('[data-turn] [aria-expanded=false]').first().click();
  await expectOverlay(page.getByRole('button', { name: /Edit/ }).first(), 'Refused');
  // The word sits inside all 3000 quotes, so the text must survive however the nesting is
  // displayed.
  await page.locator('article').getByText('deep').waitFor();
});
