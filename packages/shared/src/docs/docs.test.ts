import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

const resources = join(import.meta.dirname, '../../../../apps/desktop/resources');

/** Loads the module again, as at the start of the application. */
async function start() {
  vi.resetModules();
  const { setBundledAssetsRoot } = await import('../directories/index.ts');
  setBundledAssetsRoot(join(resources, '..'));
  return import('./index.ts');
}

test('a start installs the current guides for agents, and keeps other files in their folder', async () => {
  const { DOCS_DIR, initializeDocs } = await start();
  initializeDocs();
  expect(statSync(join(homedir(), '.zorva-agent')).mode & 0o777).toBe(0o700);
  const guide = join(DOCS_DIR, 'sources.md');
  writeFileSync(guide, 'edited');
  writeFileSync(join(DOCS_DIR, 'mine.md'), 'mine');
  initializeDocs();
  expect(readFileSync(guide, 'utf8')).toBe('edited');

  (await start()).initializeDocs();
  expect(readFileSync(guide)).toEqual(readFileSync(join(resources, 'docs/sources.md')));
  expect(readFileSync(join(DOCS_DIR, 'mine.md'), 'utf8')).toBe('mine');
});

test('every guide that a prompt can name exists', async () => {
  const { DOC_REFS, getBundledDocs } = await start();
  const named = Object.values(DOC_REFS).filter((path) => path.endsWith('.md'));
  expect(named.map((path) => path.replace('~/.zorva-agent/docs/', '')).sort()).toEqual(
    [...getBundledDocs().keys()].sort(),
  );
  expect(readdirSync(join(resources, 'docs'))).toHaveLength(13);
});
