/*
 * Tests the icon cache against a stubbed app bridge, from the choice of an icon to its updates.
 * The tests put file contents into `files`, load icons through the cache and compare the text it
 * returns. The cache keeps its state in the module, so each test imports a new copy after the
 * bridge has been stubbed.
 */
import type { FolderSourceConfig, LoadedSkill } from '@zorva-agent/core';
import { beforeEach, expect, test, vi } from 'vitest';

let files: Record<string, string | Promise<string>>;
let icons: typeof import('./icon-cache.ts');
let sourcesChanged: () => void;
/**
 * Looks up `files` at the time of the call, so a test can replace the whole object between reads.
 * An entry may be a promise, which delays the answer.
 */
const readWorkspaceImage = vi.fn(async (_workspaceId: string, path: string) => files[path] ?? null);

beforeEach(async () => {
  files = {};
  readWorkspaceImage.mockClear();
  vi.stubGlobal('appBridge', {
    readWorkspaceImage,
    getLogoUrl: async (url: string) => `${url}/logo`,
    // The cache registers this listener at its first load, so `sourcesChanged` can be called only
    // after an icon was loaded.
    onSourcesChanged: (listener: () => void) => (sourcesChanged = listener),
    onSkillsChanged: () => {},
    onStatusesChanged: () => {},
  });
  // Without the reset, the import would return the same module, with the icons of earlier tests
  // and listeners registered on the old stub.
  vi.resetModules();
  icons = await import('./icon-cache.ts');
});

function loadSource(icon?: string) {
  const config: FolderSourceConfig = {
    id: 'a',
    slug: 'a',
    name: 'A',
    enabled: true,
    provider: 'a',
    icon,
    type: 'api',
    api: { baseUrl: 'https://a.test', authType: 'none' },
  };
  return icons.loadSourceIcon({ config, workspaceId: 'w' });
}

test.each([
  ['an emoji wins over a file', '🍵', { 'sources/a/icon.png': 'png' }, 'emoji:🍵'],
  ['a downloaded file wins over its address', 'http://a.test/i', { 'sources/a/icon.webp': 'webp' }, 'webp'],
  ['without the file, the address', 'http://a.test/i.png', {}, 'http://a.test/i.png'],
  ['a file that the source names', './mark.png', { 'sources/a/mark.png': 'mark', 'sources/a/icon.png': 'png' }, 'mark'],
  ['a JPEG is found', undefined, { 'sources/a/icon.jpg': 'jpg' }, 'jpg'],
  [
    'an empty file is none',
    undefined,
    { 'sources/a/icon.svg': '', 'sources/a/icon.png': 'png', 'sources/a/icon.jpg': 'jpg' },
    'png',
  ],
  ["without a file, the service's logo", './gone.png', {}, 'https://a.test/logo'],
])('%s', async (_, icon, present, expected) => {
  files = present;
  expect(await loadSource(icon)).toBe(expected);
});

test('a skill shows its own icon file, and never that of a workspace skill with the same name', async () => {
  files = { 'skills/a/icon.webp': 'webp' };
  const skill: LoadedSkill = {
    slug: 'a',
    source: 'workspace',
    path: '',
    content: '',
    metadata: { name: 'A', description: '' },
  };
  expect(await icons.loadSkillIcon({ ...skill, iconPath: '/sources/work/skills/a/icon.webp' }, 'w')).toBe('webp');
  // The slug and workspace give the same cache key as before, but the request differs, so the icon
  // is read anew. A project skill gets no candidate files, which leaves null.
  expect(await icons.loadSkillIcon({ ...skill, source: 'project' }, 'w')).toBeNull();
});

test.each([
  ['workspace', 'https://a.test/i.png', 'https://a.test/i.png'],
  ['project', 'https://a.test/i.png', null],
  ['project', '🍵', 'emoji:🍵'],
] as const)('the icon of a skill of the %s: %s', async (source, icon, expected) => {
  const metadata = { name: 'A', description: '', icon };
  expect(await icons.loadSkillIcon({ slug: 'a', source, path: '', content: '', metadata }, 'w')).toBe(expected);
});

test('equal requests share one read, the old icon stays meanwhile, and a slow answer does not replace a newer one', async () => {
  files = { 'sources/a/i.png': 'first' };
  await Promise.all([loadSource('./i.png'), loadSource('./i.png')]);
  expect(readWorkspaceImage).toHaveBeenCalledOnce();

  let answerLate = (_: string) => {};
  // This read stays pending until `answerLate` is called.
  files = { 'sources/a/i.png': new Promise((resolve) => (answerLate = resolve)) };
  sourcesChanged();
  const slow = loadSource('./i.png');
  // A new read replaces the entry's request and promise but carries over its icon, so `first` is
  // still returned.
  expect(icons.getSourceIconSync('w', 'a')).toBe('first');

  files = { 'sources/a/i.png': 'third' };
  sourcesChanged();
  await loadSource('./i.png');
  answerLate('second');
  // The slow read finds that the entry now belongs to a later read. It drops `second` and waits
  // for that later read instead.
  expect(await slow).toBe('third');
});

test('an SVG without a colour uses that of the theme, also after the theme changes', async () => {
  files = { 'sources/a/icon.svg': '<svg><text>茶</text></svg>' };
  // Decodes the part after the comma of the data URL, to compare the markup itself.
  const shown = () => Buffer.from(icons.getSourceIconSync('w', 'a')?.split(',')[1] ?? '', 'base64').toString();
  document.documentElement.style.setProperty('--foreground', 'black');
  await loadSource();
  expect(shown()).toBe('<svg fill="black"><text>茶</text></svg>');
  document.documentElement.style.setProperty('--foreground', 'white');
  // Draws from the SVG content kept in the entry, so no file is read again.
  icons.recolorIcons();
  expect(shown()).toContain('fill="white"');
});
