/*
 * Runs `copyAssets` on a throwaway folder tree that is rebuilt for each test. Console output is
 * collected in `printed` instead of being shown, so a test can tell a skipped parser from a copied
 * one.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { copyAssets } from './copy-assets.ts';

let root: string;
let app: string;
const printed: string[] = [];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'assets-'));
  // Two levels below `root`, because `copyAssets` looks for the parser at `../../packages` from
  // the application folder.
  app = join(root, 'apps/desktop');
  printed.length = 0;
  vi.spyOn(console, 'log').mockImplementation((line: string) => void printed.push(line));
});

afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true });
});

function write(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

test('replaces the files of an earlier build, with or without the PowerShell parser', () => {
  write(join(app, 'resources/themes/night.json'), 'new');
  write(join(app, 'dist/resources/themes/night.json'), 'old');
  copyAssets(app);
  expect(readFileSync(join(app, 'dist/resources/themes/night.json'), 'utf8')).toBe('new');
  // The missing parser is only reported, and the resources copied before it stay in place.
  expect(printed.at(-1)).toBe('⚠ powershell-parser.ps1 copy skipped (not critical on non-Windows)');

  write(join(root, 'packages/shared/src/agent/powershell-parser.ps1'), 'parse');
  copyAssets(app);
  expect(existsSync(join(app, 'dist/resources/powershell-parser.ps1'))).toBe(true);
});

test('fails without a resources folder', () => {
  // Unlike the parser, this folder is required: the error of `cpSync` is not caught.
  expect(() => copyAssets(app)).toThrow(/resources/);
});
