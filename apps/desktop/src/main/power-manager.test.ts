/*
 * Checks when the display is asked to stay on, by recording each call that the manager makes to a
 * fake shell.
 */
import { writeFileSync } from 'node:fs';
import { getConfigPath, saveConfig, setKeepAwakeWhileRunning } from '@zorva-agent/shared/config';
import { expect, test } from 'vitest';
import { PowerManager } from './power-manager.ts';

test('the display is kept on from the first turn to the end of the last, and follows the setting meanwhile', () => {
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null, keepAwakeWhileRunning: true });
  const asked: boolean[] = [];
  const power = new PowerManager({ keepAwake: async (isOn) => void asked.push(isOn) });
  power.onSessionStopped(); // a stop without a start must not change the count
  power.onSessionStarted();
  power.onSessionStarted();
  power.onSessionStopped();
  // The count went 1, 2, 1 and never reached 0, so the shell was asked just once.
  expect(asked).toEqual([true]);
  // One turn is still running, so each change of the setting leads to a call.
  for (const isOn of [false, true]) {
    setKeepAwakeWhileRunning(isOn);
    power.update();
  }
  power.onSessionStopped();
  expect(asked).toEqual([true, false, true, false]);
});

test('while the configuration is damaged, the display stays on until the last turn ends', () => {
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null, keepAwakeWhileRunning: true });
  const asked: boolean[] = [];
  const power = new PowerManager({ keepAwake: async (isOn) => void asked.push(isOn) });
  power.onSessionStarted();
  // The setting can no longer be read, so the manager keeps its present state.
  writeFileSync(getConfigPath(), '{ half');
  power.onSessionStarted();
  power.onSessionStopped();
  expect(asked).toEqual([true]);
  // With a count of 0 the setting is not read at all, so the damaged file cannot keep the display
  // on.
  power.onSessionStopped();
  expect(asked).toEqual([true, false]);
});
