import { readdirSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

const repository = fileURLToPath(new URL('../../..', import.meta.url));
const PAGES = 'apps/desktop/src/renderer';

test('only the main process imports its own modules and the desktop shell', () => {
  const onlyForMain = /^(apps\/desktop\/src\/main|@zorva-agent\/shell)(\/|$)/;
  const others = modulesIn('apps/desktop/src').filter((file) => !onlyForMain.test(file));
  expect(findImports(others, (_, name) => onlyForMain.test(name))).toEqual([]);
});

const ORDERED = [
  'packages/shared/src',
  'packages/shared/src/agent',
  'packages/ui/src',
  PAGES,
  'apps/desktop/src/main/sessions',
];

test.each(ORDERED)('%s imports in the order of its table in docs/architecture.md', (root) => {
  const folders = foldersOfTable(root);
  const placeOf = (path: string) => folders.findIndex((folder) => `${path}/`.startsWith(`${root}/${folder}/`));
  // Leaves out files directly in the root folder that are not in the table. They are entry points, and may import
  // anything.
  const modules = modulesIn(root).filter((file) => posix.dirname(file) !== root || placeOf(file) >= 0);

  const withoutPlace = modules.filter((file) => placeOf(file) < 0);
  const empty = folders.filter((_, place) => !modules.some((file) => placeOf(file) === place));
  const upward = findImports(modules, (file, name) => placeOf(name) > placeOf(file));
  expect({ withoutPlace, empty, upward }).toEqual({ withoutPlace: [], empty: [], upward: [] });
});

/**
 * Reads the table that follows the root's name in docs/architecture.md, and returns the folders in the first column.
 * The entry "`a/b`, `c`" means `a/b` and `a/c`.
 */
function foldersOfTable(root: string): string[] {
  const text = readFileSync(`${repository}docs/architecture.md`, 'utf8');
  const [, table = ''] = new RegExp(`\`${root}\`[^\\n|]*\\n\\n((?:\\|.*\\n)+)`).exec(text.replaceAll('\r', '')) ?? [];
  return table.split('\n').flatMap((row) => {
    const names = Array.from((row.split('|')[1] ?? '').matchAll(/`([^`]+)`/g), ([, name = '']) => name);
    return names.map((name) => (name.includes('/') ? name : posix.join(posix.dirname(names[0] ?? ''), name)));
  });
}

/** Returns all modules in a folder except tests and their helpers, because those may import anything. */
function modulesIn(folder: string): string[] {
  return readdirSync(repository + folder, { recursive: true, encoding: 'utf8' })
    .map((file) => `${folder}/${file.replaceAll('\\', '/')}`)
    .filter((file) => /\.(tsx?|css)$/.test(file) && !/\.test\.tsx?$|\/test-[^/]+$/.test(file));
}

function findImports(files: string[], isWrong: (file: string, name: string) => boolean): string[] {
  return files.flatMap((file) =>
    importsOf(file)
      .filter((name) => isWrong(file, name))
      .map((name) => `${file} imports ${name}`),
  );
}

/** Returns everything that a file imports or re-exports. For our own modules, returns their paths in the repository. */
function importsOf(file: string): string[] {
  const code = readFileSync(repository + file, 'utf8');
  const names = Array.from(code.matchAll(/\b(?:from|import)\b[\s(]*['"]([^'"]+)/g), ([, name = '']) => name);
  return names.map((name) => (name.startsWith('.') ? posix.join(file, '..', name) : name.replace(/^@\//, `${PAGES}/`)));
}
