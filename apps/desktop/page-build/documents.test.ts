/*
 * Builds the application's pages once with the real Vite configuration into a temporary folder,
 * and then inspects the output. The tests read the HTML, scripts and styles as files and do not
 * run the pages. They check the security policy, what the main window loads at first, and how
 * fonts are delivered.
 */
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

/**
 * Addresses in the order of the document; an element with both attributes gives its `src`.
 */
const references = (name: string, selector: string) =>
  [...pageDocument(name).querySelectorAll(selector)].map(
    (element) => element.getAttribute('src') ?? element.getAttribute('href'),
  );

test.each(['index.html', 'playground.html'])(
  '%s works with its strict content security policy, from any address',
  (name) => {
    const document = pageDocument(name);
    // A policy in a `meta` element does not apply to what stands before it, so it must come first
    // in the head.
    const policy = document.head.firstElementChild;
    expect(policy?.getAttribute('http-equiv')).toBe('Content-Security-Policy');
    // The semicolon matters: it shows that no source such as `'unsafe-inline'` follows `'self'`.
    // The next check belongs to it, because this policy would block a script without `src`.
    expect(policy?.getAttribute('content')).toContain("script-src 'self';");
    expect([...document.scripts].filter((script) => !script.src)).toEqual([]);
    // Requires addresses like `./assets/…`, which also work below a subfolder or from a file. An
    // address that starts with `/` would not.
    for (const reference of references(name, '[src], [href]:not([rel=icon])')) expect(reference).toMatch(/^\.\/\w/);
  },
);

test("a window's first load contains neither the playground nor its PDF renderer", () => {
  const files = references('index.html', 'script, link').filter((file) => file?.includes('/assets/'));
  const loaded = files.map((file) => readFileSync(join(folder, file ?? ''), 'utf8')).join();
  const all = readdirSync(join(folder, 'assets'))
    .filter((file) => /\.(js|css)$/.test(file))
    .map((file) => readFileSync(join(folder, 'assets', file), 'utf8'))
    .join();
  // The first text occurs only in the playground's script, the second only in its styles, and the third only in the PDF
  // renderer.
  const marks = ['Design System Playground', 'tile:#f0f0f0', 'GlobalWorkerOptions'];
  // Makes sure that the marks still occur somewhere in the build. If one were renamed, the check
  // below would pass without proving anything.
  expect(marks.filter((mark) => all.includes(mark))).toEqual(marks);
  expect(marks.filter((mark) => loaded.includes(mark))).toEqual([]);
});

test('no font is embedded in the stylesheet, because the policy would block it', () => {
  const stylesheet = readdirSync(join(folder, 'assets')).find((file) => /^main-.*\.css$/.test(file));
  const styles = readFileSync(join(folder, 'assets', stylesheet ?? ''), 'utf8');
  // Shows that the stylesheet refers to font files at all, so that the absence of `data:font`
  // means something.
  expect(styles).toContain('.woff2');
  expect(styles).not.toContain('data:font');
});
