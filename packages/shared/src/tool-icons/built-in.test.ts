/*
 * Installs the built-in tool icons and compares the folder with the table they come from.
 */
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import table from '../../../../apps/desktop/resources/tool-icons/tool-icons.json';
import { ensureToolIcons, getToolIconsDir, validateToolIcons } from './index.ts';

test('each built-in tool has its own icon, and each icon is used', () => {
  ensureToolIcons();
  expect(validateToolIcons()).toMatchObject({ errors: [], warnings: [] });
  const icons = table.tools.map(({ icon }) => icon);
  // Compares lists instead of sets, so an icon shared by two tools fails too.
  expect(readdirSync(getToolIconsDir()).sort()).toEqual([...icons, 'tool-icons.json'].sort());
});
