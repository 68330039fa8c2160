import { writeFileSync } from 'node:fs';
import { ensureInstanceDir, WINDOW_STATE_FILE } from '@zorva-agent/shared/directories';
import { expect, test } from 'vitest';
import { loadWindowState } from './window-state.ts';

const sound = { type: 'main', workspaceId: 'w', bounds: { x: 1, y: 2, width: 900, height: 700 } };

test.each([
  ['{"windows": [', null],
  ['null', null],
  ['{"windows": {}}', null],
  [JSON.stringify({ windows: [null, { ...sound, bounds: { x: '1' } }, sound] }), { windows: [sound] }],
])('a file that holds %s', (text, state) => {
  ensureInstanceDir();
  writeFileSync(WINDOW_STATE_FILE, text);
  expect(loadWindowState()).toEqual(state);
});
