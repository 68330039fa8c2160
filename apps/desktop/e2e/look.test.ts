/*
 * Checks what the window draws from files and settings that can change: icons of sources, theme
 * files and the stored theme preferences. The themes and the source are prepared with the sample,
 * while icons and the user's own colours are written as the application runs and must show up
 * without a reload. All tests share one page, and the preferences that startWith stores stay in
 * force until its next call. Tests that depend on a mode or a theme therefore set it themselves.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page, Request } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { configDir, openRoute } from './running-application.ts';
import { type RunningSample, startSample } from './sample-home.ts';

let sample: RunningSample;
let page: Page;

/**
 * The default page is looked up at each call, so it is the one that beforeAll has assigned.
 */
const variable = (name: string, of = page) =>
  of.evaluate<string>(`getComputedStyle(document.documentElement).getPropertyValue('${name}')`);
const rootClass = (of = page) => of.locator('html').getAttribute('class');

/**
 * Replaces the stored preferences and reloads, so that the window starts with them. The JSON is
 * put into a script between single quotes, so the preferences must not contain an apostrophe or a
 * backslash.
 */
async function startWith(preferences: object) {
  await page.evaluate(
    `localStorage.setItem('zorva-theme', '${JSON.stringify({ ...preferences, isUserOverride: true })}')`,
  );
  await page.reload();
  await page.locator('html[data-theme-override]').waitFor();
}

beforeAll(async () => {
  sample = await startSample({
    prepare({ home, write }) {
      const themes = join(configDir(home), 'themes');
      mkdirSync(themes);
      // The JSON breaks off after the key, so it cannot be parsed.
      writeFileSync(join(themes, 'damaged.json'), '{"accent": ');
      // Only the accent is an ordinary value. The background tries to end its rule and hide the
      // body, the foreground lacks a parenthesis, and the image tries to add a second address.
      const hostile = {
        name: 'Hostile',
        accent: '#ff0000',
        background: 'red; } body { display: none',
        foreground: 'rgb(0 0 0',
        mode: 'scenic',
        backgroundImage: 'data:,a"), url("data:,b',
      };
      writeFileSync(join(themes, 'hostile.json'), JSON.stringify(hostile));
      write('sources/notes/config.json', {
        id: 'notes',
        slug: 'notes',
        name: 'メモ帳',
        enabled: true,
        provider: 'notes',
        type: 'local',
        local: { path: home },
      });
    },
  });
  page = await sample.application.onlyPage();
  // Fixes the system's preference to light, so a dark window must get its mode from elsewhere.
  await page.emulateMedia({ colorScheme: 'light' });
});

afterAll(() => sample.stop());

test('an icon follows its file, and a script in an icon does not run', async () => {
  await openRoute(page, 'sources');
  const picture = page.getByRole('img', { name: 'メモ帳' }).first();
  await page.getByText('メモ帳').first().waitFor();
  // The name is already visible here, so the missing picture is not just late.
  expect(await picture.count()).toBe(0);

  sample.write(
    'sources/notes/icon.svg',
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle r="1"/></svg>',
  );
  // getAttribute waits until the picture exists, so this line also waits for the application to
  // notice the new file.
  expect(await picture.getAttribute('src')).toContain('data:image/svg+xml');

  // This icon uses currentColor and is drawn as markup within the page, not as an image. Removing
  // the inner script tags only once would join the pieces around them into a new script tag.
  sample.write(
    'sources/notes/icon.svg',
    `<svg width="8" height="8" onload="window.ran = 1"><rect width="4" height="4" fill="currentColor"/>
     <scr<script></script>ipt>window.ran = 1</script><a href="javascript:window.ran = 1"><path d="M0 0"/></a>
     <foreignObject><img src="x" onerror="window.ran = 1"></foreignObject></svg>`,
  );
  const drawing = page.locator('[data-slot=entity-icon][title=メモ帳]').first();
  const markup = await drawing.innerHTML();
  // The width and height of 8 have become a viewBox, so the drawing can scale.
  expect(markup).toContain('<svg viewBox="0 0 8 8"><rect width="4" height="4"');
  expect(markup).not.toMatch(/onload|onerror|<script|javascript:|<img/);

  rmSync(join(sample.workspace.rootPath, 'sources/notes/icon.svg'));
  await drawing.waitFor({ state: 'detached' });
});

// The first row writes the u of url as a CSS escape, and the second hides an address in a filter.
// Both are shown as an image, in which a browser loads no outside resources. The third refers only
// to its own parts and is drawn in the page.
test.each([
  ['style="background: \\75rl(https://outside.test/)"', 'img'],
  ['/><filter id="a"><feImage href="https://outside.test/"/></filter><path filter="url(#a)"', 'img'],
  [`fill="url(#a)" stroke="url('#a')" style="mask: url('#a')"`, 'svg'],
])('an icon with %s is shown, and loads nothing from outside', async (attributes, element) => {
  const requests: string[] = [];
  const note = (request: Request) => requests.push(request.url());
  page.on('request', note);
  await openRoute(page, 'sources');
  sample.write(
    'sources/notes/icon.svg',
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path d="M0 0h8v8z" color="currentColor" ${attributes}/></svg>`,
  );
  const icon = page.locator('img[alt=メモ帳], [title=メモ帳] > svg').first();
  expect(await icon.evaluate(({ localName }) => localName)).toBe(element);
  expect(requests.filter((address) => address.includes('outside'))).toEqual([]);
  // The page is shared, so the listener would otherwise go on recording in later tests.
  page.off('request', note);
  rmSync(join(sample.workspace.rootPath, 'sources/notes/icon.svg'));
  await icon.waitFor({ state: 'detached' });
});

test('a dark window is dark before any of its modules has run', async () => {
  const isEntry = (address: URL) => /\/main-[^/]*\.js$/.test(address.pathname);
  for (const preferences of [{ mode: 'dark' }, { mode: 'light', colorTheme: 'hostile' }]) {
    await startWith(preferences);
    // Without the entry script, only what the document does by itself can make the window dark.
    // The loader that is still there confirms that the application has not started.
    await page.route(isEntry, (route) => route.abort());
    await page.reload();
    expect(await page.locator('#_loader').count()).toBe(1);
    expect([await rootClass(), await variable('color-scheme')]).toEqual(['dark', 'dark']);
    // The browser uses this colour scheme until the styles have loaded.
    expect(await page.locator('meta[name="color-scheme"]').getAttribute('content')).toBe('dark');
    await page.unroute(isEntry);
  }
});

test("a theme's values can only set colours and one image", async () => {
  await startWith({ mode: 'light', colorTheme: 'hostile' });
  expect(await variable('--accent')).toBe('rgb(255, 0, 0)');
  expect(await page.locator('body').isVisible()).toBe(true);
  // The whole value must end up as one address with its quotes escaped, not as two images.
  const picture = await page.evaluate<string>(`getComputedStyle(document.body, '::before').backgroundImage`);
  expect(picture).toContain(String.raw`url("data:,a\"), url(\"data:,b")`);
});

test("a damaged theme is replaced by the built-in colours, and the user's own colours apply as soon as they are saved", async () => {
  await startWith({ mode: 'light', colorTheme: 'damaged' });
  // Read while no colours override the built-in ones, so it is the value that must return once the
  // user's file is deleted.
  const builtIn = await variable('--accent');
  expect([await rootClass(), await page.locator('#zorva-theme-overrides').textContent()]).toEqual(['light', '']);

  const file = join(configDir(sample.home), 'theme.json');
  writeFileSync(file, '{"accent": "#008000"}');
  await expect.poll(() => variable('--accent')).toBe('rgb(0, 128, 0)');
  rmSync(file);
  await expect.poll(() => variable('--accent')).toBe(builtIn);
});

test("the mode changes in all windows, a workspace's theme only in its own", async () => {
  await startWith({ mode: 'light' });
  const other = await sample.application.newPage(() => page.evaluate(`appBridge.openWorkspace('private')`));
  await other.getByText('プライベート').first().waitFor();
  await page.getByText('サンプル').first().waitFor();

  await page.evaluate(`appBridge.broadcastWorkspaceThemeChange('sample', 'hostile')`);
  await page.keyboard.press('ControlOrMeta+Shift+A');
  await expect.poll(() => rootClass(other)).toBe('dark');
  expect(await rootClass()).toBe('dark');
  // The theme was announced before the mode. The mode has arrived in this window, so a theme meant
  // for it would have had its time as well.
  expect(await other.locator('html').getAttribute('data-theme')).toBeNull();

  // The workspace that is named decides who takes the theme, not the window that sends it.
  await other.evaluate(`appBridge.broadcastWorkspaceThemeChange('sample', 'hostile')`);
  await expect.poll(() => variable('--accent')).toBe('rgb(255, 0, 0)');
});

test('Japanese text has its own font, and only the parts that are used are loaded', async () => {
  // Loads only the font files whose character range covers these two characters.
  await page.evaluate(`document.fonts.load('1em "Noto Sans JP Variable"', '設定')`);
  const states = await page.evaluate<string[]>(
    `[...document.fonts].filter((face) => face.family.includes('Noto Sans JP')).map((face) => face.status)`,
  );
  expect(states).toContain('loaded');
  // With 120 files, for example, at most 59 may have begun to load.
  expect(states.filter((state) => state !== 'unloaded').length).toBeLessThan(states.length / 2);
  for (const stack of ['--font-sans', '--font-mono']) expect(await variable(stack)).toContain('Noto Sans JP Variable');
});
