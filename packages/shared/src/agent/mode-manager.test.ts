import { expect, test } from 'vitest';
import {
  cyclePermissionMode,
  formatSessionState,
  getPermissionMode,
  initializeModeState,
  setPermissionMode,
} from './mode-manager.ts';

test('cycling keeps to the modes that a workspace offers, when there are two at least', () => {
  const cycle = (...modes: Parameters<typeof cyclePermissionMode>[1][]) =>
    modes.map((enabled) => cyclePermissionMode('cycling', enabled));
  expect(cycle(['safe', 'allow-all'], ['safe', 'allow-all'], ['safe', 'allow-all'])).toEqual([
    'safe',
    'allow-all',
    'safe',
  ]);
  expect(cycle(undefined, ['safe'], [])).toEqual(['ask', 'allow-all', 'safe']);
});

test('a session asks unless told otherwise, and keeps its mode while it has an agent', () => {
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

test('the model reads its mode by the name that the user sees', () => {
  expect(formatSessionState('x')).toBe('<session_state>\nsessionId: x\npermissionMode: ask to edit\n</session_state>');
  expect(formatSessionState('x', { plansFolderPath: '/p', dataFolderPath: '/d' })).toContain(
    'edit\nplansFolderPath: /p\ndataFolderPath: /d\n</session_state>',
  );
});
