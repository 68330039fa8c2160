/*
 * Fills a sample home with conversations whose answers contain tables, previews, links and tool
 * calls, then opens them in one shared page and works with them as a user would. `prepare` writes
 * the files that the answers refer to into the project folder, and a small local server supplies
 * the image of the mail. A test usually opens its own conversation and closes the full-screen
 * dialog at its end, because the next one uses the same page. The test of the coloured diff
 * instead starts in the conversation that the test before it left open.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openSession, storedMessages } from './conversation-helpers.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { escapeFrom } from './window-driver.ts';

// Tests working with the tables, previews and diffs in a stored conversation.

const LONG_ID = '1234567890123456789';
const LOG = Array.from({ length: 30_000 }, (_, line) => `line ${line + 1};\n`).join('');
const fence = (language: string, body: string) => `\`\`\`${language}\n${body}\n\`\`\``;

/** Returns a PDF in which each page is one large link to the last page. */
function paper(pageCount: number): string {
  // Objects 1 and 2 are the catalog and the page tree, so the pages start at 3. With 12 pages they
  // are 3 to 14, and each link leads to object 14.
  const pages = Array.from({ length: pageCount }, (_, index) => index + 3);
  // The rectangle equals the size of the page, so a click anywhere on the page hits the link.
  const link = `/Subtype /Link /Rect [0 0 595 842] /Dest [${pages.at(-1)} 0 R /Fit]`;
  return [
    '%PDF-1.4',
    '1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj',
    `2 0 obj << /Type /Pages /Kids [${pages.map((id) => `${id} 0 R`).join(' ')}] /Count ${pageCount} >> endobj`,
    ...pages.map(
      (id) =>
        `${id} 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Annots [<< /Type /Annot ${link} >>] >> endobj`,
    ),
    'trailer << /Root 1 0 R >>',
  ].join('\n');
}

/** A server that returns the same SVG image at every address. */
const images = createServer((_, response) =>
  response.setHeader('content-type', 'image/svg+xml').end('<svg xmlns="http://www.w3.org/2000/svg" width="40"/>'),
);

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  // Port 0 lets the system choose a free port. It is known only once the server listens, and
  // `prepare` needs it for the address in the mail.
  await once(images.listen(0, '127.0.0.1'), 'listening');
  sample = await startSample({
    withSessions: false,
    async prepare({ addSession, project }) {
      // Stores a conversation with a single answer. The blank line between the blocks keeps them
      // apart in Markdown.
      const answer = (id: string, ...blocks: string[]) =>
        addSession({
          id,
          name: id,
          workingDirectory: project,
          messages: storedMessages({ type: 'assistant', content: blocks.join('\n\n') }),
        });
      const columns = '[{"key":"id","label":"Id"},{"key":"price","label":"Price","type":"currency"}]';
      // The long number is inserted as text, because it is above 2^53 and a JavaScript number
      // cannot hold it: `JSON.parse` would turn it into 1234567890123456800. The prices are
      // strings, so sorting them correctly needs their numeric value.
      const rows = `[{"id":${LONG_ID},"price":"1200"},{"id":2,"price":"80"},{"id":3,"price":"900"}]`;
      await answer(
        'table',
        fence('datatable', `{"columns":${columns},"rows":${rows}}`),
        fence('json', `{"order":${LONG_ID}}`),
      );

      writeFileSync(join(project, 'many.json'), JSON.stringify(Array.from({ length: 50_000 }, (_, id) => ({ id }))));
      await answer('many', fence('datatable', `{"columns":${columns},"src":"./many.json"}`));

      // The tall paragraph pushes the target of the link more than 2000 pixels down. The tests of
      // scrolling and of the full height both depend on this.
      writeFileSync(
        join(project, 'long.html'),
        '<a href="other.html">away</a> <a href="#end">down</a><p style="height:2000px"></p><h2 id="end">The end</h2>',
      );
      writeFileSync(join(project, 'short.html'), '<h1>Second</h1>');
      await answer('pages', fence('html-preview', '{"items":[{"src":"./long.html"},{"src":"./short.html"}]}'));

      // `address()` can also return a string or null, so the type is checked before the port is
      // read.
      const address = images.address();
      const port = typeof address === 'object' && address?.port;
      writeFileSync(join(project, 'mail.html'), `<img src="http://127.0.0.1:${port}/logo" alt="Logo">`);
      writeFileSync(join(project, 'paper.pdf'), paper(12));
      // Three full-width characters at 20 pixels each are 60 pixels wide, the width that the test
      // of the font expects.
      writeFileSync(join(project, 'letters.html'), '<span style="font: 20px Arial">請求書</span>');
      await answer('letters', fence('html-preview', '{"src":"./letters.html"}'));
      await answer('mail', fence('html-preview', '{"src":"./mail.html"}'));
      await answer('paper', fence('pdf-preview', '{"src":"./paper.pdf"}'));

      // Each group refers eight times to the group one level below. Group 1 therefore draws 8
      // rectangles, group 2 draws 64, and group 9 draws 8^9 = 134,217,728, although the file stays
      // tiny.
      const copies = (level: number) => `<g id="l${level + 1}">${`<use href="#l${level}"/>`.repeat(8)}</g>`;
      const drawing = (levels: number) =>
        `<h1>Drawn</h1><svg><rect id="l0"/>${Array.from({ length: levels }, (_, level) => copies(level)).join('')}</svg>`;
      // Both drawings are built in the same way, so the small one shows that nested references as
      // such are still displayed.
      writeFileSync(join(project, 'icons.html'), drawing(2));
      writeFileSync(join(project, 'bomb.html'), drawing(9));
      await answer(
        'floods',
        fence('html-preview', '{"src":"./icons.html"}'),
        fence('html-preview', '{"src":"./bomb.html"}'),
        fence('datatable', JSON.stringify({ columns: Array.from({ length: 40_000 }, () => ({})), rows: [{}] })),
        fence('ts', 'const isColoured = true;'),
      );

      writeFileSync(join(project, 'long.log'), LOG);
      await answer('log', '[long.log](./long.log)');

      // Each line has about 1000 characters and there are 200 of them, so the code overflows in
      // both directions.
      const lines = Array.from({ length: 200 }, (_, line) => `${line + 1}\t${'wide '.repeat(200)}`).join('\n');
      const reading = { toolName: 'Read', toolInput: { file_path: './wide.txt' }, toolResult: lines };
      await addSession({
        id: 'wide',
        name: 'wide',
        messages: storedMessages({ type: 'tool', content: '', ...reading }, { type: 'assistant', content: 'Read.' }),
      });

      // Replaces 30 lines by 30 different ones, so each change is tall enough to push the next one
      // down. The name in the new text tells the changes apart.
      const edit = (name: string) => ({
        type: 'tool' as const,
        content: '',
        toolName: 'Edit',
        toolResult: 'Done',
        toolInput: {
          file_path: `./${name}.ts`,
          old_string: 'let a;\n'.repeat(30),
          new_string: `const ${name} = 1;\n`.repeat(30),
        },
      });
      await addSession({
        id: 'edits',
        name: 'edits',
        messages: storedMessages(edit('first'), edit('second'), edit('third'), {
          type: 'assistant',
          content: 'Edited.',
        }),
      });

      // Each file has 30,000 lines, so the first change is very long and the second begins far
      // below it.
      const write = (name: string) => ({
        type: 'tool' as const,
        content: '',
        toolName: 'Write',
        toolResult: 'Done',
        toolInput: { file_path: `./${name}.ts`, content: LOG },
      });
      await addSession({
        id: 'writes',
        name: 'writes',
        messages: storedMessages(write('upper'), write('lower'), { type: 'assistant', content: 'Written.' }),
      });
    },
  });
  page = await sample.application.onlyPage();
  // Several checks compare positions in pixels and depend on this size. A test that changes it
  // sets it back.
  await page.setViewportSize({ width: 1300, height: 900 });
});
afterAll(() => sample.stop());
afterAll(() => images.close());

const overlay = () => page.getByRole('dialog');
/**
 * Returns one computed colour per element. The callers put them into a set, so that its size is
 * the number of different colours.
 */
const colorsOf = (words: Locator) => words.evaluateAll((all) => all.map((word) => getComputedStyle(word).color));
const button = (name: string | RegExp) => page.getByRole('button', { name });

test('a table is sorted and grouped, keeps long numbers, and keeps its state in full screen', async () => {
  await openSession(page, 'table');
  const cells = () => page.getByRole('cell').allTextContents();
  await page.locator('.w-rjv').getByText(LONG_ID, { exact: true }).waitFor();
  await button('Price').click();
  // Sorted by value, the prices are 80, 900 and 1200. Sorted as text, "1200" would come first.
  expect(await cells()).toEqual(['2', '$80', '3', '$900', LONG_ID, '$1,200']);

  await button('View Fullscreen').last().click();
  await overlay().getByRole('button', { name: 'Table Controls' }).click();
  // Each press opens the next level of the menu, and the last one chooses groups of $500. The
  // prices 80, 900 and 1200 then fall into three different groups.
  for (const name of ['Group by', 'Price', '$500'])
    await page.getByRole('menuitem', { name, exact: true }).press('Enter');
  await page.keyboard.press('Escape');
  // Collapses the group that contains $900. Its row is therefore absent from the cells expected
  // below, while its heading remains.
  await overlay().getByRole('button', { name: 'Price: $500–$1K (1)' }).click();
  await overlay().getByRole('button', { name: 'Close (Esc)' }).click();
  // With the dialog closed, these are the cells of the table in the conversation, which must have
  // taken over the grouping and the collapsed group.
  await expect
    .poll(cells)
    .toEqual(['Price: $0–$500 (1)', '2', '$80', 'Price: $500–$1K (1)', 'Price: $1K–$1.5K (1)', LONG_ID, '$1,200']);
});

test('the rows of a large table are added while scrolling', async () => {
  await openSession(page, 'many');
  const rows = page.locator('tbody tr');
  await rows.first().waitFor();
  const drawn = await rows.count();
  expect(drawn).toBeLessThan(50_000);
  // Reaching the last row drawn so far has to make the table add more, so the count is compared
  // with the one taken before.
  await rows.last().scrollIntoViewIfNeeded();
  await expect.poll(() => rows.count()).toBeGreaterThan(drawn);

  // In full screen, the keys scroll the rows, and the column headings stay in place.
  await button('View Fullscreen').last().click();
  const heading = overlay().getByRole('columnheader', { name: 'Price' });
  await heading.waitFor();
  const place = await heading.boundingBox();
  // A negative top edge means that the rows have moved up beyond the window. Only then does the
  // unchanged place of the heading prove that it stays.
  await expect
    .poll(async () => {
      await page.keyboard.press('End'); // Repeated, because a busy page may miss the first press.
      return overlay()
        .locator('table')
        .evaluate((table) => table.getBoundingClientRect().top);
    })
    .toBeLessThan(0);
  expect(await heading.boundingBox()).toEqual(place);
  await escapeFrom(page, 'dialog');
});

test('wide code in full screen has a visible scroll bar, and the mouse wheel also works beside the code', async () => {
  await openSession(page, 'wide');
  await page.getByText('Steps Completed').click();
  await button(/wide\.txt/).click();
  const code = overlay().locator('[data-scrolls-itself]');
  await code.waitFor();
  expect(await code.evaluate((view) => view.scrollWidth - view.clientWidth)).toBeGreaterThan(0);
  // The lower edge of the code lies above the lower edge of the window, so a horizontal scroll bar
  // there is visible without scrolling.
  expect(await code.evaluate((view) => view.getBoundingClientRect().bottom - innerHeight)).toBeLessThan(0);
  // Five pixels from the left edge of the window, the pointer is beside the code and not over it.
  await page.mouse.move(5, 400);
  await page.mouse.wheel(0, 300);
  await expect.poll(() => code.evaluate((view) => view.scrollTop)).toBe(300);
  await escapeFrom(page, 'dialog');
});

test('only the visible part of a long file is rendered, but the whole selection is copied', async () => {
  await openSession(page, 'log');
  await page.getByText('long.log', { exact: true }).click();
  // Reads the text from the copy event instead of the system clipboard. The listener is on
  // `window`, so handlers on elements below it have already set their data when the event bubbles
  // up. `execCommand` dispatches the event before it returns, so `text` is set by then.
  const copied = () =>
    page.evaluate(() => {
      let text: string | undefined;
      const keep = ({ clipboardData }: ClipboardEvent) => (text = clipboardData?.getData('text/plain'));
      window.addEventListener('copy', keep, { once: true });
      document.execCommand('copy');
      return text;
    });
  /** Moves one end of the selection to the end of this word. "extend" keeps the other end. */
  const selectFrom = (word: string, method: 'collapse' | 'extend') =>
    overlay()
      .locator('code', { hasText: word })
      .evaluate(
        (code, [end, move]) => {
          const { firstChild: text } = code;
          if (text) getSelection()?.[move](text, (text.textContent ?? '').indexOf(end) + end.length);
        },
        [word, method] as const,
      );

  await selectFrom('line 2;', 'collapse');
  // Scrolls from one end of the file to the other between the two steps, so the element in which
  // the selection began may no longer be rendered when the selection is extended.
  await overlay()
    .locator('[data-scrolls-itself]')
    .evaluate((view) => view.scrollTo(0, view.scrollHeight));
  await selectFrom('line 30000;', 'extend');
  expect(await overlay().locator('code').count()).toBeLessThan(10);
  await overlay().getByText('30001').waitFor();
  expect(await copied()).toBe(LOG.slice(LOG.indexOf('line 2;') + 7, -1));
  await page.keyboard.press('Control+a');
  expect(await copied()).toBe(LOG);
  await escapeFrom(page, 'dialog');
});

test('a mail shows its images after a click, even from an unencrypted address', async () => {
  await openSession(page, 'mail');
  const picture = page.frameLocator('iframe').getByAltText('Logo');
  const width = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth);
  // An image that was not loaded has a natural width of 0. After the click it has 40, the width
  // given in the SVG.
  expect(await width()).toBe(0);
  await button('画像を読み込む').click();
  await expect.poll(width).toBe(40);
});

test('a document shows Japanese characters even if the machine has no Japanese font', async () => {
  await openSession(page, 'letters');
  const text = page.frameLocator('iframe').getByText('請求書');
  // The text has this width only if the font contains its characters. The boxes that replace missing characters are
  // narrower.
  await expect.poll(async () => (await text.boundingBox())?.width).toBe(60);
});

test('a PDF fits the available width, and its links lead to pages that are not rendered yet', async () => {
  await page.setViewportSize({ width: 800, height: 700 });
  await openSession(page, 'paper');
  const cover = page.locator('[data-turn] canvas');
  await cover.waitFor();
  // Compares the page with the nearest ancestor that clips its content. Without such an ancestor
  // the result is undefined, and the poll continues.
  const sides = () =>
    cover.evaluate((canvas) => {
      const frame = canvas.closest('.overflow-hidden')?.getBoundingClientRect();
      const { left, right } = canvas.getBoundingClientRect();
      return frame && [left >= frame.left, right <= frame.right];
    });
  await expect.poll(sides).toEqual([true, true]);

  await button('View Fullscreen').last().click();
  await overlay().locator('section a').first().click();
  // The link leads to the last page, sheet 12, which must end up near the top of the window. While
  // that sheet has no box, the comparison fails and is repeated.
  await expect.poll(async () => (await overlay().locator('[data-sheet="12"]').boundingBox())?.y).toBeLessThan(100);
  await page.setViewportSize({ width: 1300, height: 900 });
  await escapeFrom(page, 'dialog');
});

test('links scroll within a preview but do not leave it, and in full screen a preview has its full height', async () => {
  await openSession(page, 'pages');
  const frame = page.frameLocator('iframe >> nth=0');
  const scrolled = () => frame.locator('html').evaluate((root) => root.scrollTop);
  // If this link left the preview, the next one would not be there to be clicked.
  await frame.getByText('away').click();
  await frame.getByText('down').click();
  await expect.poll(scrolled).toBeGreaterThan(1000);

  await button('View Fullscreen').last().click();
  // The frame is taller than the window of 900 pixels, so it has grown to the height of its
  // content. The short page after it must make it shrink again.
  await expect.poll(async () => (await overlay().locator('iframe').boundingBox())?.height).toBeGreaterThan(2000);
  await overlay().getByRole('button', { name: 'Next item' }).click();
  await expect.poll(async () => (await overlay().locator('iframe').boundingBox())?.height).toBeLessThan(600);
  // The click moves the focus into the frame. Escape must close the dialog from there as well.
  await overlay().frameLocator('iframe').getByText('Second').click();
  await page.keyboard.press('Escape');
  await overlay().waitFor({ state: 'detached' });
});

test("an edit opens at its position among the turn's changes, and closing it returns the focus", async () => {
  await openSession(page, 'edits');
  await button(/Steps Completed/).click();
  // `press` focuses the button first, which gives the dialog an element to return the focus to.
  await button(/second\.ts/).press('Enter');
  await overlay().getByText('3 edits across 3 files').waitFor();
  // Waits until the change below is drawn too, so that the position is measured with all three
  // changes in place.
  await overlay().getByText('third', { exact: true }).first().waitFor();
  const top = async () => (await overlay().getByRole('button', { name: './second.ts' }).boundingBox())?.y;
  // Without scrolling, the second change would lie below the 30 removed and 30 added lines of the
  // first. The two limits require its heading near the top, but not scrolled past it.
  await expect.poll(top).toBeLessThan(120);
  expect(await top()).toBeGreaterThan(48);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator(':focus').textContent()).toContain('second.ts');
});

test('a diff is coloured, and the chosen view is kept after a reload', async () => {
  await button(/first\.ts/).click();
  await button('Switch to split view').click();
  const preferences = () => page.evaluate(async () => (await window.appBridge.readPreferences()).content);
  // The choice must have been written before the conversation is opened again, otherwise the old
  // view could return.
  await expect.poll(preferences).toContain('"split"');
  await openSession(page, 'edits');
  await button(/first\.ts/).click();
  // This button offers the other view, so its presence shows that the split view was restored.
  await button('Switch to unified view').waitFor();
  await expect.poll(async () => new Set(await colorsOf(overlay().locator('[data-line] span'))).size).toBeGreaterThan(2);
  await page.keyboard.press('Escape');
});

test('the first of several long changes can be scrolled to its beginning', async () => {
  await openSession(page, 'writes');
  await button(/Steps Completed/).click();
  await button(/lower\.ts/).click();
  // Both files contain this line, so the second match belongs to `lower.ts`.
  await overlay().getByText('+line 1;').nth(1).waitFor();
  const upper = overlay().getByRole('button', { name: './upper.ts' });
  // Content placed above the start of a scroll area cannot be scrolled to, so this fails if the
  // long changes push the first heading out there.
  await upper.scrollIntoViewIfNeeded();
  expect((await upper.boundingBox())?.y).toBeGreaterThan(48);
  await escapeFrom(page, 'dialog');
});

test('content that would block the page is replaced by a message, and code is coloured', async () => {
  await openSession(page, 'floods');
  await page.getByText('文書が大きすぎるため、プレビューできません').waitFor();
  await page.getByText('40000 列は多すぎるため、表示できません').waitFor();
  // The first frame belongs to the small drawing, which must still appear beside the two messages.
  await page.locator('iframe').first().contentFrame().getByText('Drawn').waitFor();
  await expect.poll(async () => new Set(await colorsOf(page.locator('pre code span'))).size).toBeGreaterThan(1);
});
