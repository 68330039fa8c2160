import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { Window } from 'happy-dom';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'pages-'));
afterAll(() => rmSync(folder, { recursive: true }));

beforeAll(async () => {
  const configFile = resolve(import.meta.dirname, '../vite.config.ts');
  await build({ configFile, logLevel: 'warn', build: { outDir: folder } });
});

function pageDocument(name: string) {
  const { document } = new Window();
  document.write(readFileSync(join(folder, name), 'utf8'));
  return document;
}

const references = (name: string, selector: string) =>
  [...pageDocument(name).querySelectorAll(selector)].map(
    (element) => element.getAttribute('src') ?? element.getAttribute('href'),
  );

test.each(['index.html', 'playground.html'])('%s runs under its own strict policy, from any address', (name) => {
  const document = pageDocument(name);
  const policy = document.head.firstElementChild;
  expect(policy?.getAttribute('http-equiv')).toBe('Content-Security-Policy');
  expect(policy?.getAttribute('content')).toContain("script-src 'self';");
  expect([...document.scripts].filter((script) => !script.src)).toEqual([]);
  for (const reference of references(name, '[src], [href]')) expect(reference).toMatch(/^\.\/assets\//);
});

test('both documents share one chunk and one stylesheet', () => {
  const shared = (name: string) => references(name, 'link').filter((file) => file?.includes('/index-'));
  expect(shared('index.html')).toHaveLength(2);
  expect(shared('playground.html')).toEqual(shared('index.html'));
});

test('no font is written into the stylesheet, where the policy refuses it', () => {
  const stylesheet = readdirSync(join(folder, 'assets')).find((file) => /^index-.*\.css$/.test(file));
  const styles = readFileSync(join(folder, 'assets', stylesheet ?? ''), 'utf8');
  expect(styles).toContain('.woff2');
  expect(styles).not.toContain('data:font');
});
