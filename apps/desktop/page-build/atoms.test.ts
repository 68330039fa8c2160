/*
 * Runs the `atoms` plugin through real Vite, once with a development server and once with a build,
 * on a sample module in a temporary folder. The first test loads the module, changes it and loads
 * it again, to show that the atoms and their values survive. The second imports the built file and
 * checks its labels. Both use the same `counters` source and the same folder.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { createStore } from 'jotai';
import { build, createServer, type InlineConfig } from 'vite';
import { afterAll, expect, test } from 'vitest';
import { atoms } from './atoms.ts';

const folder = mkdtempSync(join(tmpdir(), 'atoms-'));
// Lets files in the temporary folder import `jotai` from the repository's packages. On Windows, a
// junction needs no administrator rights.
symlinkSync(resolve(import.meta.dirname, '../../../node_modules'), join(folder, 'node_modules'), 'junction');
afterAll(() => rmSync(folder, { recursive: true }));

const config: InlineConfig = { configFile: false, root: folder, logLevel: 'silent', plugins: [atoms()] };

/**
 * Covers what the plugin must tell apart: a renamed import, two atoms in one declaration, a local
 * function called `atom`, and an atom inside a function. The emoji takes two string positions but
 * four bytes, so wrong offsets would garble the code after it.
 */
const counters = `
  /* 数えるもの 🧮 */ import { atom as makeAtom } from 'jotai';
  import { atomFamily } from 'jotai-family';
  export const count = makeAtom<number>(0), double = makeAtom((get) => get(count) * 2)
  export const countById = atomFamily((id: string) => makeAtom(id.length));
  const atom = (value: number) => ({ value });
  export const plain = atom(1);
  export const makeCounter = () => { const inner = makeAtom(0); return inner; };
`;

test('in development an atom and its value are kept when their module is replaced', async () => {
  writeFileSync(join(folder, 'counters.ts'), counters);
  writeFileSync(join(folder, 'others.ts'), counters);
  const server = await createServer({ ...config, server: { middlewareMode: true, ws: false } });
  const store = createStore();
  try {
    const before = await server.ssrLoadModule('/counters.ts');
    store.set(before.count, 5);
    const entry = before.countById('abc');

    writeFileSync(join(folder, 'counters.ts'), `${counters} export const added = makeAtom('new');`);
    // Makes the next load run the module again without waiting for a file watcher.
    server.moduleGraph.invalidateAll();
    const after = await server.ssrLoadModule('/counters.ts');

    // Proves that the module really ran again; otherwise the checks below would pass without
    // testing anything.
    expect(after.makeCounter).not.toBe(before.makeCounter);
    expect(store.get(after.count)).toBe(5);
    expect(store.get(after.double)).toBe(10);
    // The family itself is kept, so it still has the atom that it made for `abc`.
    expect(after.countById('abc')).toBe(entry);
    expect(store.get(after.added)).toBe('new');
    expect(after.count.debugLabel).toBe('count');

    const others = await server.ssrLoadModule('/others.ts');
    // The same name in another file is another atom, because the key contains the file's path: 0
    // here, not 5.
    expect(store.get(others.count)).toBe(0);
  } finally {
    await server.close();
  }
});

test('a build labels the atoms that a module declares, and nothing else', async () => {
  writeFileSync(join(folder, 'built.ts'), counters);
  await build({
    ...config,
    build: { lib: { entry: 'built.ts', formats: ['es'], fileName: 'built' }, rolldownOptions: { external: /^jotai/ } },
  });
  const built = await import(pathToFileURL(join(folder, 'dist/built.mjs')).href);

  expect(built.count.debugLabel).toBe('count');
  expect(built.double.debugLabel).toBe('double');
  expect(built.countById.debugLabel).toBe('countById');
  expect(built.plain).toEqual({ value: 1 });
  expect(built.makeCounter().debugLabel).toBeUndefined();
  // The development test fills `keptAtoms` in this same process, so only keys of the built module
  // are of interest.
  expect(Object.keys(Reflect.get(globalThis, 'keptAtoms') ?? {}).filter((key) => key.includes('built'))).toEqual([]);
});
