/*
 * Searches the text of the application's TypeScript files outside `main`, except tests, for
 * imports of the main process or the desktop shell, and fails with a list of them.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

const sources = fileURLToPath(new URL('../src/', import.meta.url));
/**
 * The ending `(\/|$)` demands a complete path segment, so `main/window` matches but `mainframe`
 * does not.
 */
const onlyForMain = /^(main|@zorva-agent\/shell)(\/|$)/;

test('only the main process imports its own modules and the desktop shell', () => {
  const others = readdirSync(sources, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => /\.tsx?$/.test(file) && !/^main\/|\.test\.tsx?$/.test(file));
  const strays = others.flatMap((file) =>
    importsOf(file)
      .filter((name) => onlyForMain.test(name))
      .map((name) => `${file} imports ${name}`),
  );
  expect(strays).toEqual([]);
});

/** What a source file imports or exports from; modules of the application as paths below `src`. */
function importsOf(file: string): string[] {
  const code = readFileSync(sources + file, 'utf8');
  const names = Array.from(code.matchAll(/\b(?:from|import)\b[\s(]*['"]([^'"]+)/g), ([, name = '']) => name);
  // The `..` removes the file's own name first: `../main/a.ts` in `renderer/b.ts` becomes
  // `main/a.ts`.
  return names.map((name) => (name.startsWith('.') ? posix.join(file, '..', name) : name));
}
