/*
 * Runs the label removal against real session files in two workspaces whose sessions carry the
 * same labels, and checks that only the sessions of the given workspace lose them.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { addWorkspace } from '@zorva-agent/shared/config';
import { loadSession } from '@zorva-agent/shared/sessions';
import { expect, test } from 'vitest';
import { prepareConfig } from './agent/test-agents.ts';
import { stripLabelFromSessions } from './orphans.ts';
import { SessionManager } from './session-manager.ts';

prepareConfig();

test('deleted labels are removed from the sessions of their workspace only', async () => {
  const add = (name: string) => addWorkspace({ name, rootPath: mkdtempSync(join(homedir(), 'workspace-')) });
  const [ours, theirs] = [add('Ours'), add('Theirs')];
  const sessions = new SessionManager(() => {});
  await sessions.initialize();
  const fields = { sessionStatus: 'blocked', labels: ['development', 'bug::1', 'bug::2', 'priority::3'] };
  const orphan = await sessions.createSession(ours.id, fields);
  const done = await sessions.createSession(ours.id, { sessionStatus: 'done', labels: ['bug'] });
  const stranger = await sessions.createSession(theirs.id, fields);

  // Counts label ids per session, not entries: the first session has "development" and "bug",
  // which makes 2 although three entries go, and the second adds 1 for "bug". "code" matches
  // nothing.
  expect(await stripLabelFromSessions(sessions, ours.id, ['development', 'code', 'bug'])).toBe(3);
  await sessions.cleanup();

  // Read from disk, so this covers what was saved and not just the manager's memory.
  expect(loadSession(ours.rootPath, orphan.id)).toMatchObject({ labels: ['priority::3'] });
  expect(loadSession(ours.rootPath, done.id)).toMatchObject({ sessionStatus: 'done', labels: [] });
  expect(loadSession(theirs.rootPath, stranger.id)).toMatchObject(fields);
});
