/*
 * Checks that a user's choices reach the session's current agent, the windows and the stored
 * session.
 */
import { expect, test } from 'vitest';
import { loadStored, TestAgent, TestWorkspace } from '../session/test-session.ts';
import { respondToPermission, setSessionPermissionMode, setSessionThinkingLevel } from './turn-controls.ts';

test('settings of the user apply to the current agent and are stored for the next one', async () => {
  const workspace = new TestWorkspace();
  const session = await workspace.addSession('calm-river');
  // With no agent there is nobody to take the answer, which the result tells the caller.
  expect(respondToPermission(session, 'question', true, false)).toBe(false);
  const agent = (session.agent = new TestAgent(session));
  expect(respondToPermission(session, 'question', true, false)).toBe(true);

  await setSessionPermissionMode(session, 'allow-all');
  await setSessionThinkingLevel(session, 'max');
  expect([agent.getPermissionMode(), agent.getThinkingLevel()]).toEqual(['allow-all', 'max']);
  // The exact list also shows that answering the permission request sent no event.
  expect(workspace.events).toEqual([
    { type: 'permission_mode_changed', permissionMode: 'allow-all', sessionId: session.id },
    { type: 'thinking_level_changed', thinkingLevel: 'max', sessionId: session.id },
  ]);
  // Nothing is flushed here, so both setters must have saved by the time they resolve.
  expect(loadStored(session)).toMatchObject({ permissionMode: 'allow-all', thinkingLevel: 'max' });
  agent.dispose();
});
