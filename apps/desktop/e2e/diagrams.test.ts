import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { SAMPLES } from '../../../packages/mermaid/src/samples.ts';
import { openSession, storedMessages } from './conversation-helpers.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { send, settled, untilClosed } from './window-driver.ts';

// Tests the diagrams in answers, with the browser's real fonts, colours and keys.

const fence = (body: string) => `\`\`\`mermaid\n${body}\n\`\`\``;
const guide = readFileSync(new URL('../resources/docs/mermaid.md', import.meta.url), 'utf8');
const DRAWN = [...(guide.match(/^```mermaid\n[^]*?^```/gm) ?? []), ...Object.values(SAMPLES).map(fence)];
const HOSTILE = `graph LR
  a["<img src=https://stranger.invalid/a onerror=alert(1)>"] -->|</text><style>*{display:none}</style>| b
  style a fill:url(https://stranger.invalid/b),stroke:red" onload="alert(1)`;

let sample: RunningSample;
let page: Page;

beforeAll(async () => {
  sample = await startSample({
    withSessions: false,
    async prepare({ addSession }) {
      const answer = (id: string, ...blocks: string[]) =>
        addSession({ id, name: id, messages: storedMessages({ type: 'assistant', content: blocks.join('\n\n') }) });
      await answer('gallery', ...DRAWN, '```mermaid\ngraph TD\n  still --> arriving');
      await answer('one', 'The order:', fence(SAMPLES.flowchart));
      await addSession({ id: 'live', name: 'live' });
    },
  });
  page = await sample.application.onlyPage();
  await page.setViewportSize({ width: 1300, height: 900 });
});
afterAll(() => sample.stop());

const pictures = () => page.locator('[data-diagram] svg[viewBox]:has(> g[transform])');
const boxOf = (locator: Locator) => locator.evaluate((element) => element.getBoundingClientRect().toJSON() as DOMRect);

test('all text stays inside its box and its diagram, and the colours follow the theme without a new rendering', async () => {
  await openSession(page, 'gallery');
  await pictures()
    .nth(DRAWN.length - 1)
    .waitFor();
  const outside = await pictures().evaluateAll(async (all) => {
    await document.fonts.ready;
    return all.flatMap((svg) =>
      [...svg.querySelectorAll('text')].flatMap((text) => {
        const owner =
          svg.querySelector(`.subgraph[data-id="${text.dataset.titleOf}"]`) ??
          text.closest('.node, .edge-label, .class-node, .entity, .note, .sequence-block');
        const inner = text.getBoundingClientRect();
        const isInside = [svg, owner?.firstElementChild ?? svg]
          .map((frame) => frame.getBoundingClientRect())
          .every(({ left, right, top, bottom }) =>
            [inner.left - left, right - inner.right, inner.top - top, bottom - inner.bottom].every((gap) => gap > -1),
          );
        return isInside ? [] : [text.textContent];
      }),
    );
  });
  expect(outside).toEqual([]);
  // The last code block is not closed yet, so it stays code.
  expect(await page.locator('pre', { hasText: 'still --> arriving' }).count()).toBe(1);
  expect(await pictures().count()).toBe(DRAWN.length);

  const head = await pictures().locator('.line-end polygon').first().elementHandle();
  const colorsIn = (isDark: boolean) =>
    head?.evaluate((element, dark) => {
      document.documentElement.classList.toggle('dark', dark);
      const probe = document.body.appendChild(document.createElement('i'));
      probe.style.color = 'var(--accent)';
      const colors = { head: getComputedStyle(element).fill, accent: getComputedStyle(probe).color };
      probe.remove();
      return colors;
    }, isDark);
  const [dark, light] = [await colorsIn(true), await colorsIn(false)];
  expect([dark?.head, light?.head]).toEqual([dark?.accent, light?.accent]);
  expect(dark?.head).not.toBe(light?.head);
});

test('the viewer zooms around the pointer, pans, fits and copies, and does not zoom the window', async () => {
  await openSession(page, 'one');
  await page.locator('[data-diagram]').getByRole('button', { name: 'View Fullscreen' }).press('Enter');
  const viewer = page.getByRole('dialog');
  const zoom = page.getByTitle('Zoom presets');
  const node = viewer.locator('[data-id="開始"] rect');
  const expectMiddle = (x: number, y: number) =>
    expect
      .poll(async () => {
        const box = await boxOf(node);
        return Math.hypot(box.x + box.width / 2 - x, box.y + box.height / 2 - y);
      })
      .toBeLessThan(2);
  await node.waitFor();
  await settled(page);
  const start = await boxOf(node);
  const [x, y] = [Math.round(start.x + start.width / 2), Math.round(start.y + start.height / 2)];

  await page.mouse.move(x, y);
  await page.mouse.wheel(0, -200);
  await expect.poll(() => zoom.textContent()).toBe('152%');
  await expectMiddle(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 100, y + 50, { steps: 3 });
  await page.mouse.up();
  await page.keyboard.press('ArrowRight');
  await expectMiddle(x + 40, y + 50);

  await page.keyboard.press('Control+0');
  await expectMiddle(x, y);
  // The window receives each key before the diagram viewer. This listener records whether the window has already
  // handled the zoom key, because it must leave the key to the viewer.
  await page.evaluate(() =>
    document.addEventListener('keydown', (event) => (document.body.dataset.taken = `${event.defaultPrevented}`), true),
  );
  await page.keyboard.press('Control+=');
  await expect.poll(() => zoom.textContent()).toBe('125%');
  expect(await page.locator('body').getAttribute('data-taken')).toBe('false');

  await zoom.press('Enter');
  await page.getByRole('menuitem', { name: 'Zoom to Fit' }).press('Enter');
  await untilClosed(page, 'menu');
  const picture = viewer.locator('[data-own-zoom] svg');
  await expect.poll(async () => Math.round((await boxOf(picture)).height)).toBe(Math.round(0.9 * (900 - 48)));

  await page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => void (document.body.dataset.copied = text);
  });
  await viewer.getByRole('button', { name: 'Copy code' }).press('Enter');
  await expect.poll(() => page.locator('body').getAttribute('data-copied')).toBe(SAMPLES.flowchart);
  await page.keyboard.press('Escape');
  await viewer.waitFor({ state: 'detached' });
});

test('a malicious diagram cannot do anything, and an invalid one is shown as code', async () => {
  await openSession(page, 'live');
  const requests: string[] = [];
  page.on('request', (request) => request.url().includes('stranger') && requests.push(request.url()));

  const refused = ['pie\n"Cats" : 3', 'graph TD\na --x b', `graph TD\n${'a & '.repeat(30)}a --> ${'b & '.repeat(30)}b`];
  const text = [SAMPLES.flowchart, HOSTILE, ...refused].map(fence).join('\n\nAnd more follows.\n\n');
  sample.provider.use({ when: 'Draw it', reply: { text: `${text}\n\nThe end.`, pieces: 40, delayMs: 60 } });
  await send(page, 'Draw it');
  await page.getByText('The end.').waitFor();
  await page.locator('[data-processing]').waitFor({ state: 'detached' });

  await expect.poll(() => pictures().count()).toBe(2);
  for (const code of ['"Cats" : 3', 'a --x b', 'b & b']) await page.locator('pre', { hasText: code }).waitFor();
  await pictures().getByText('<img src=').waitFor();
  expect(await pictures().locator('img, style, [onload]').count()).toBe(0);
  expect(requests).toEqual([]);
});
