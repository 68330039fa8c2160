/*
 * Checks the order of the `hdiutil` steps with and without a usable Finder. No external program
 * runs, but the background file is really copied and removed.
 */
import { existsSync, mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { makeDiskImage } from './disk-image.ts';
import { run } from './steps.ts';

// Replaces only `run`; the other exports of the module stay real.
vi.mock(import('./steps.ts'), async (original) => ({ ...(await original()), run: vi.fn() }));
afterEach(() => vi.restoreAllMocks());

test.each([
  ['may be asked', true, 'convert'],
  ['refuses', false, 'create'],
])('where the Finder %s, the draft is unmounted and an image is made', async (_, isWilling, lastStep) => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const calls: string[][] = [];
  vi.mocked(run).mockImplementation(async (program, args) => {
    // Calls of `osascript` are not recorded. They only succeed or fail, which decides the path
    // taken.
    if (program === 'hdiutil') calls.push(args);
    else if (!isWilling) throw new Error('Not allowed');
  });
  const scratch = mkdtempSync(join(homedir(), 'image-'));

  await makeDiskImage(join(scratch, 'volume'), scratch, 'release.dmg');
  // `detach` is expected in both cases, because the draft must be unmounted even when arranging
  // the window fails.
  expect(calls.map(([step]) => step)).toEqual(['create', 'attach', 'detach', lastStep]);
  expect(calls.at(-1)).toEqual(expect.arrayContaining(['UDZO', 'release.dmg']));
  expect(existsSync(join(scratch, 'volume/.background/background.tiff'))).toBe(isWilling);
});
