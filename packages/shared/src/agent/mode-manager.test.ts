import { expect, test } from 'vitest';
import {
  cyclePermissionMode,
  formatSessionState,
  getPermissionMode,
  initializeModeState,
  setPermissionMode,
} from './mode-manager.ts';

test('cycling uses the modes that a workspace offers, if there are at least two', () => {
  const cycle = (...modes: Parameters<typeof cyclePermissionMode>[1][]) =>
    modes.map((enabled) => cyclePermissionMode('cycling', enabled));
  expect(cycle(['safe', 'allow-all'], ['safe', 'allow-all'], ['safe', 'allow-all'])).toEqual([
    'safe',
    'allow-all',
    'safe',
  ]);
  expect(cycle(undefined, ['safe'], [])).toEqual(['ask', 'allow-all', 'safe']);
});

test('a session starts in the ask mode unless another is set, and keeps its mode while it has an agent', () => {
  const heard: string[] = [];
  expect(getPermissionMode('told')).toBe('ask');
  const endOld = initializeModeState('told', 'safe', (mode) => heard.push(`old: ${mode}`));
  const endNew = initializeModeState('told', 'allow-all', (mode) => heard.push(`new: ${mode}`));
  endOld();
  endOld();
  setPermissionMode('told', 'safe');
  expect(getPermissionMode('told')).toBe('safe');
  endNew();
  expect(getPermissionMode('told')).toBe('ask');
  expect(heard).toEqual(['old: allow-all', 'new: safe']);
});

test("the model gets the mode's name as the user sees it", () => {
  expect(formatSessionState('x')).toBe('<session_state>\nsessionId: x\npermissionMode: ask to edit\n</session_state>');
  expect(formatSessionState('x', { plansFolderPath: '/p', dataFolderPath: '/d' })).toContain(
    'edit\nplansFolderPath: /p\ndataFolderPath: /d\n</session_state>',
  );
});
