import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningTurn } from '../session/running-turn.ts';
import { TestWorkspace } from '../session/test-session.ts';
import { changeSession } from '../storage/session-changes.ts';
import { Automation, runHooksAfterSaves } from './automation.ts';

test('a saved change triggers its event, but a change during a turn only if it is still there at the end', async () => {
  const workspace = new TestWorkspace();
  const session = await workspace.addSession('calm-river');
  const automation = new Automation(workspace.registry, session.workspace, async () => {});
  automation.start();
  runHooksAfterSaves(workspace.registry, () => automation);

  session.turn = new RunningTurn(session.id, { messageId: 'm', text: 'Hello' });
  await changeSession(session, { type: 'session_flagged' });
  await changeSession(session, { type: 'labels_changed', labels: ['bug'] });
  await changeSession(session, { type: 'session_unflagged' });
  session.turn = null;
  await changeSession(session, { type: 'session_status_changed', sessionStatus: 'done' });

  await automation.dispose();
  const log = readFileSync(join(session.workspace.rootPath, 'events.jsonl'), 'utf8');
  expect(log.match(/(?<="type":")\w+/g)).toEqual(['LabelAdd', 'SessionStatusChange']);
});
