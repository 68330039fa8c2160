/*
 * Runs the cleanup in a new temporary folder that holds one folder of a running process, one of an
 * ended process and one with an unrelated name.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { makePrivateFolder, removeAbandonedRuntimeFolders } from './private-folders.ts';

test('removes the folders of an application that has ended, and no others', () => {
  const temporary = (process.env.TMPDIR = mkdtempSync(join(homedir(), 'tmp-')));
  const inUse = basename(makePrivateFolder());
  // spawnSync returns only after the child has exited, so this name carries the id of an ended
  // process.
  const abandoned = inUse.replace(String(process.pid), String(spawnSync(process.execPath, ['-v']).pid));
  for (const name of [abandoned, 'other']) mkdirSync(join(temporary, name, 'logs'), { recursive: true });
  removeAbandonedRuntimeFolders();
  expect(readdirSync(temporary).toSorted()).toEqual(['other', inUse]);
});
