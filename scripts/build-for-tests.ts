import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { prepareApplication } from './prepare.ts';

const copies = 'apps/desktop/e2e/dist';
const DAY_MS = 24 * 60 * 60_000;

/**
 * Builds the application before its tests. The tests use a copy of the build, so that another command can build the
 * application again while they run. Returns the function that removes the copy.
 */
export default async function buildApplicationForTests(): Promise<() => void> {
  await prepareApplication();
  mkdirSync(copies, { recursive: true });
  const earlier = readdirSync(copies).map((name) => join(copies, name));
  // A run that was killed leaves its copy behind.
  for (const copy of earlier) if (Date.now() - statSync(copy).mtimeMs > DAY_MS) rmSync(copy, { recursive: true });
  const copy = resolve(mkdtempSync(join(copies, 'run-')));
  cpSync('apps/desktop/dist', copy, { recursive: true });
  process.env.TOLVAN_TEST_BUILD = copy;
  return () => rmSync(copy, { recursive: true });
}
