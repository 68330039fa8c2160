import { readdirSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import table from '../../../../apps/desktop/resources/tool-icons/tool-icons.json';
import { setBundledAssetsRoot } from '../directories/index.ts';
import { ensureToolIcons, getToolIconsDir, validateToolIcons } from './index.ts';

test('each built-in tool has its own icon, and each icon is used', () => {
  setBundledAssetsRoot(fileURLToPath(new URL('../../../../apps/desktop', import.meta.url)));
  ensureToolIcons();
  expect(validateToolIcons()).toMatchObject({ errors: [], warnings: [] });
  const icons = table.tools.map(({ icon }) => icon);
  expect(readdirSync(getToolIconsDir()).sort()).toEqual([...icons, 'tool-icons.json'].sort());
});
