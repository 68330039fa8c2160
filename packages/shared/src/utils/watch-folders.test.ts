/*
 * Runs `watchFolders` on real folders below the home folder and collects the reported paths in a
 * set. Events arrive at a later time, so each check polls the set until the expected paths are
 * there. Clearing the set before a change keeps earlier reports from satisfying the next check.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { RETURN_CHECK_MS, watchFolders } from './watch-folders.ts';

test('reports files that are created, changed, replaced and deleted, also in folders that are created later', async () => {
  const root = mkdtempSync(join(homedir(), 'watched-'));
  const make = (path: string) => mkdirSync(join(root, path), { recursive: true });
  const write = (path: string) => writeFileSync(join(root, path), String(Math.random()));
  make('sources/old');
  // This path has three parts, so `covers` rejects it, while "sources/old" with two parts is
  // watched.
  make('sources/old/deep');
  const seen = new Set<string>();
  onTestFinished(
    watchFolders(
      root,
      (folder) => folder.split('/').length < 3,
      (path) => void seen.add(path),
    ),
  );
  // Other paths may be reported as well, since only the listed ones are required.
  const tells = async (act: () => void, ...paths: string[]) => {
    seen.clear();
    act();
    await expect.poll(() => [...seen]).toEqual(expect.arrayContaining(paths));
  };

  await tells(() => write('sources/old/config.json'), 'sources/old/config.json');
  for (let round = 0; round < 3; round++) {
    const replace = () => {
      write('sources/old/new');
      renameSync(join(root, 'sources/old/new'), join(root, 'sources/old/config.json'));
    };
    await tells(replace, 'sources/old/config.json');
  }
  // Both steps run before any event can be handled, so no watch exists yet for "skills/tidy" when
  // its file is written. The file is found only because a newly followed folder is listed and its
  // entries are reported.
  const createAtOnce = () => {
    make('skills/tidy');
    write('skills/tidy/SKILL.md');
  };
  await tells(createAtOnce, 'skills', 'skills/tidy', 'skills/tidy/SKILL.md');
  await tells(() => rmSync(join(root, 'skills'), { recursive: true }), 'skills', 'skills/tidy');
  await tells(createAtOnce, 'skills/tidy/SKILL.md');
  await tells(() => write('skills/tidy/SKILL.md'), 'skills/tidy/SKILL.md');

  seen.clear();
  write('sources/old/deep/file');
  write('last');
  // Waits for the later change first, because a check made at once would pass before any event
  // could arrive.
  await expect.poll(() => seen).toContain('last');
  expect(seen).not.toContain('sources/old/deep/file');

  await tells(() => rmSync(root, { recursive: true }), 'sources', 'skills');
  await tells(() => make('skills/back'), 'skills', 'skills/back');
  await tells(() => write('skills/back/SKILL.md'), 'skills/back/SKILL.md');
});

test('a folder that was away, such as that of a drive, is watched again', async () => {
  const root = mkdtempSync(join(homedir(), 'watched-'));
  const seen = new Set<string>();
  onTestFinished(
    watchFolders(
      root,
      () => true,
      (path) => void seen.add(path),
    ),
  );
  await sleep(RETURN_CHECK_MS);
  renameSync(root, `${root}-away`);
  // Leaves time for a check that finds the folder missing and closes its watches. The returning
  // folder has the same creation time, so the missing root watch is what causes it to be opened
  // again.
  await sleep(2 * RETURN_CHECK_MS);
  renameSync(`${root}-away`, root);
  const change = () => {
    writeFileSync(join(root, 'file'), String(Math.random()));
    return seen;
  };
  await expect.poll(change).toContain('file');
});

test('a folder with the coverage "soon" reports earlier changes, also while other folders are opened', async () => {
  const root = mkdtempSync(join(homedir(), 'watched-'));
  for (let number = 0; number < 300; number++) mkdirSync(join(root, `sessions/${number}`), { recursive: true });
  const write = (number: number) => writeFileSync(join(root, `sessions/${number}/file`), 'text');
  const seen = new Set<string>();
  const covers = (folder: string) => (folder === 'sessions' ? true : 'soon');
  write(1);
  onTestFinished(watchFolders(root, covers, (path) => void seen.add(path)));
  // `watchFolders` returns before the first waiting folder is opened, so this write also precedes
  // its watch and is found by the listing.
  write(299);
  await expect.poll(() => [...seen]).toEqual(expect.arrayContaining(['sessions/1/file', 'sessions/299/file']));

  seen.clear();
  write(299);
  // The match is exact here, so a report from any other folder would fail the test.
  await expect.poll(() => [...seen]).toEqual(['sessions/299/file']);
});
