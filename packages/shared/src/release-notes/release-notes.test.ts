import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CONFIG_DIR, setBundledAssetsRoot } from '../directories/index.ts';
import { getCombinedReleaseNotes, getReleaseNotesList, initializeReleaseNotes } from './index.ts';

test('the ten newest versions are listed, sorted by number, and all notes are copied', () => {
  const folder = join(homedir(), 'program/resources/release-notes');
  mkdirSync(folder, { recursive: true });
  const versions = [
    '0.2.4',
    '0.2.30',
    '0.2.9',
    '0.10.0',
    '0.9.1',
    '1',
    '0.3.0',
    '0.3.1',
    '0.3.2',
    '0.3.3',
    '0.3.4',
    '0.1',
  ];
  for (const version of versions) writeFileSync(join(folder, `${version}.md`), `# ${version}`);
  writeFileSync(join(folder, 'draft.MD'), 'no note');
  setBundledAssetsRoot(join(homedir(), 'program'));

  expect(getReleaseNotesList().map(({ version }) => version)).toEqual([
    '1',
    '0.10.0',
    '0.9.1',
    '0.3.4',
    '0.3.3',
    '0.3.2',
    '0.3.1',
    '0.3.0',
    '0.2.30',
    '0.2.9',
  ]);
  expect(getCombinedReleaseNotes()).toMatch(/^# 1\n\n---\n\n# 0\.10\.0\n/);
  initializeReleaseNotes();
  expect(readdirSync(join(CONFIG_DIR, 'release-notes'))).toHaveLength(versions.length);
});
