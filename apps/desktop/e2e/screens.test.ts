import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { SCENES, startTour } from './scenes.ts';

// Checks every screen in the smallest window, with names that are too long.

const RULES_LEFT_OUT = [
  'color-contrast', // The colours come from the themes, and built-in-themes.test.ts checks their contrast.
  'scrollable-region-focusable', // The browser itself makes such a region reachable with the Tab key.
  // These rules are for documents. A window with menus and dialogs has another structure.
  'region',
  'landmark-one-main',
  'landmark-unique',
  'page-has-heading-one',
];

const EXPECTED_ERRORS = [
  /404.*thumbnail:.*\.pdf$/, // If the system cannot create a preview, the icon is shown.
  /^セッションをディスクに保存できませんでした/,
];

let tour: Awaited<ReturnType<typeof startTour>>;
let hasFailed = false;
const errors: string[] = [];

beforeAll(async () => {
  tour = await startTour();
  await tour.page.setViewportSize({ width: 800, height: 600 });
  tour.page.on('console', (message) => {
    const text = `${message.text()} ${message.location().url}`;
    if (message.type() === 'error' && !EXPECTED_ERRORS.some((expected) => expected.test(text))) errors.push(text);
  });
});
afterAll(() => tour.sample.stop());

test.for(SCENES)('%s', async (scene, { skip, onTestFailed }) => {
  skip(hasFailed, 'Each scene begins where the one before has ended');
  onTestFailed(() => void (hasFailed = true));
  await tour.show(scene);
  await expect.poll(() => overflows(tour.page)).toEqual([]);
  await expect.poll(() => violations(tour.page)).toEqual([]);
  expect(errors.splice(0)).toEqual([]);
});

/** Returns panels whose content is too wide, and menus and dialogs that extend beyond the window. */
function overflows(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const all = (selector: string) => [...document.querySelectorAll(selector)];
    const panels = all(
      'html, main, [data-focus-zone=chat], main > *, main .mask-fade-y, [data-radix-scroll-area-viewport]',
    );
    const layers = all('[role=menu], [role=dialog], [role=alertdialog], [data-inline-menu]');
    return [
      ...panels.filter((panel) => panel.scrollWidth > panel.clientWidth),
      ...layers.filter((layer) => {
        const { top, right, bottom, left } = layer.getBoundingClientRect();
        return Math.min(top, left, innerWidth - right, innerHeight - bottom) < -1;
      }),
    ].map(({ outerHTML }) => outerHTML.slice(0, 200));
  });
}

async function violations(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  return page.evaluate(async (leftOut) => {
    const { run }: typeof axe = Reflect.get(window, 'axe');
    const rules = Object.fromEntries(leftOut.map((id) => [id, { enabled: false }]));
    // Excludes elements behind an open menu. They cannot get the focus, but axe recognises that only for dialogs.
    const results = await run(
      { exclude: '[data-aria-hidden]' },
      { rules, iframes: false, resultTypes: ['violations'] },
    );
    return results.violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
  }, RULES_LEFT_OUT);
}
