/*
 * Generates the icon module from the real images and compares it with the copy in the source tree,
 * so a changed image without a regenerated module fails. The relative paths require a run from the
 * repository root.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { generateIcons } from './generate-icons.ts';

const registry = 'apps/desktop/src/renderer/playground/registry';
const folders = { toolIcons: 'apps/desktop/resources/tool-icons', sourceMarks: `${registry}/source-marks` };

test('the module matches the images, and is not changed if an image is missing', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const folder = mkdtempSync(join(tmpdir(), 'icons-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const output = join(folder, 'sample-icons.ts');

  generateIcons(folders, output);
  // This folder has no `slack.svg`. The failed call must leave the output of the first call
  // untouched, which the next line checks.
  expect(() => generateIcons({ ...folders, sourceMarks: folder }, output)).toThrow(/Icon not found: .*slack\.svg/);
  expect(readFileSync(output, 'utf8')).toBe(readFileSync(`${registry}/sample-icons.ts`, 'utf8'));
});
