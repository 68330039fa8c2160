/*
 * Tests how themes are installed, loaded, saved and checked, using real files in the configuration
 * folder and a temporary application folder. Built-in themes are written to the application folder
 * and the user's themes to `themes`. Installation happens once per loaded module, so tests that
 * depend on it go through `start`, while the others call the imported functions directly on files
 * they have just written. Both folders are deleted after each test, so the configuration folder
 * must be one whose content may be lost.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CONFIG_DIR } from '../directories/index.ts';
import { validateThemeContent } from './theme-files.ts';
import { getAppThemesDir, loadAppTheme, loadPresetTheme, saveAppTheme } from './themes.ts';

const themes = getAppThemesDir();
let application: string;

beforeEach(() => {
  mkdirSync(themes, { recursive: true });
  application = mkdtempSync(join(tmpdir(), 'application-'));
  mkdirSync(join(application, 'resources/themes'), { recursive: true });
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(application, { recursive: true });
  rmSync(CONFIG_DIR, { recursive: true });
});

const writeBuiltIn = (id: string, theme: object) =>
  writeFileSync(join(application, 'resources/themes', `${id}.json`), JSON.stringify(theme));
const writeTheme = (id: string, theme: object) => writeFileSync(join(themes, `${id}.json`), JSON.stringify(theme));

/** Loads the module again, as at the start of the application. */
async function start() {
  // Loading the module afresh sets `isSeeded` back to false. Otherwise only the first test that
  // lists the themes would install any.
  vi.resetModules();
  // This import must come after the reset, so that the root is set in the same copy of the
  // directories module that the new themes module uses.
  const { setBundledAssetsRoot } = await import('../directories/index.ts');
  setBundledAssetsRoot(application);
  return import('./themes.ts');
}

test('missing and damaged built-in themes are installed; changed themes and a copy of each damaged file are kept', async () => {
  for (const id of ['nord', 'default', 'haze']) writeBuiltIn(id, { name: id, accent: 'red' });
  writeTheme('nord', { name: 'Abend', accent: 'blue' });
  writeTheme('haze', { name: 'Without a colour' });
  const { loadPresetThemes, resetPresetTheme } = await start();
  const list = () => loadPresetThemes().map(({ id, theme }) => [id, theme.name, theme.accent]);
  // The default theme comes first, then the names decide: "Abend" sorts before "haze", although
  // the id "nord" would sort after it.
  expect(list()).toEqual([
    ['default', 'default', 'red'],
    ['nord', 'Abend', 'blue'],
    ['haze', 'haze', 'red'],
  ]);
  const kept = readdirSync(themes).filter((name) => name.startsWith('haze.json.broken-'));
  // `join` yields a usable file name only if there is exactly one copy. With none or several, the
  // read throws and the test fails.
  expect(readFileSync(join(themes, kept.join()), 'utf8')).toContain('Without a colour');

  expect(resetPresetTheme('nord')).toBe(true);
  expect(list()).toContainEqual(['nord', 'nord', 'red']);
  // "gone" is a well-formed id without a built-in file, so the read fails. The second id is
  // refused for its dots and slashes before a path is built.
  expect([resetPresetTheme('gone'), resetPresetTheme('../themes/nord')]).toEqual([false, false]);
});

test('without a folder that can be listed there are no themes', async () => {
  rmSync(themes, { recursive: true });
  writeFileSync(themes, '');
  expect((await start()).loadPresetThemes()).toEqual([]);
});

test('an invalid value is left out of a theme', () => {
  // Loading drops the bad values one by one, also inside `dark`, and keeps the rest of the theme.
  writeTheme('mine', { name: 'Mine', accent: 5, info: 'blue', dark: { accent: [], info: 'navy' }, mode: 'loud' });
  expect(loadPresetTheme('mine')?.theme).toEqual({ name: 'Mine', info: 'blue', dark: { info: 'navy' } });
  expect(loadPresetTheme('../theme')).toBeNull();
  expect(loadAppTheme()).toBeNull();
  saveAppTheme({ accent: 'red' });
  expect(loadAppTheme()).toEqual({ accent: 'red' });
});

test('a background image is read only from the folder of the theme', () => {
  writeFileSync(join(CONFIG_DIR, 'secret.png'), 'secret');
  writeFileSync(join(themes, 'hill.JPG'), 'hill');
  // By its name the link lies inside the folder. Only resolving the real path shows that it leads
  // out.
  symlinkSync(join(CONFIG_DIR, 'secret.png'), join(themes, 'link.png'));
  const image = (backgroundImage: string) => {
    writeTheme('mine', { backgroundImage });
    return loadPresetTheme('mine')?.theme.backgroundImage;
  };
  expect(image('hill.JPG')).toBe(`data:image/jpeg;base64,${btoa('hill')}`);
  // Each of these comes back unchanged: the web address because it has a scheme, the second
  // because no such file exists, and the others because their real path is outside the folder.
  for (const same of [
    'https://example.org/a.png',
    'gone.png',
    '../secret.png',
    join(CONFIG_DIR, 'secret.png'),
    'link.png',
  ])
    expect(image(same)).toBe(same);
});

// Unlike loading, this check reports bad values. A surface colour such as `paper` is not enough
// for a theme, which gives an error for the root, while an unknown key in `dark` is accepted.
test.each([
  [{ name: 'A', accent: 'red', dark: { any: 1 } }, []],
  [{ name: 'A', paper: 'white' }, ['root']],
  [{ name: '', accent: '', mode: 'loud' }, ['name', 'accent', 'mode']],
])('the check of %j', (theme, paths) =>
  expect(
    validateThemeContent(JSON.stringify(theme))
      .errors.map(({ path }) => path)
      .toSorted(),
  ).toEqual(paths.toSorted()),
);
